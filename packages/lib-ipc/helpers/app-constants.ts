import { ORVELLE_VERSION, RELEASE_CHANNEL, TARGET_ARCH } from '../process/build-environment.ts'

/** The version string in records, presence and peer messages. */
export const VERSION_LABEL = `${ORVELLE_VERSION}-${RELEASE_CHANNEL}-${TARGET_ARCH}`

// Durations in milliseconds
export const ONE_SECOND = 1000
export const TWO_SECONDS = 2000
export const ONE_MINUTE = 60_000
/** Remote-control paste: the wait after writing the clipboard and after the keystrokes. */
export const PASTE_CLIPBOARD_DELAY = 100
/** The wait between pressing Control and pressing V. */
export const PASTE_KEY_DELAY = 5
export const SHARING_NOTIFICATION_TIMEOUT = 6000
export const STARTUP_NETWORK_TIMEOUT = 10_000
export const STARTUP_NETWORK_INTERVAL = 300

// Window sizes in view units, to be multiplied by the display's zoom
export const MAIN_MENU_WIDTH = 320
export const MAIN_MENU_HEIGHT = 450
export const baseCompactSize = { width: 172, height: 520 }
export const baseVerticalSize = { width: 349, height: 960 }
export const baseGallerySize = { width: 700, height: 880 }
export const baseHorizontalSize = { width: 520, height: 136 }
export const baseFocusModeSize = { width: 304, height: 101 }
export const SESSION_WINDOW_MIN_WIDTH = 172
export const SESSION_WINDOW_MIN_HEIGHT = 136
/** A session window lower than this, and wide enough for the vertical layout, counts as horizontal. */
export const HORIZONTAL_MAX_HEIGHT = 275
export const REMOTE_CONTROL_NOTIFICATION_WIDTH = 185
export const REMOTE_CONTROL_NOTIFICATION_HEIGHT = 36

/** The window level of pop-up menus, which is above that of always-on-top windows. */
export const POPUP_WINDOW_LEVEL = 101

// Titles by which the application recognises its own windows in the window list
export const PAIR_WINDOW_TITLE = 'Orvelle - Remote Window'
export const TERMINAL_WINDOW_TITLE = 'Orvelle - Terminal'
export const TUTORIAL_TITLE = 'Orvelle - Tutorial'
export const OWN_TAB_TITLE = 'Orvelle Tab'

export const CHAT_WINDOW_KIND = 'Orvelle Chat'
export const SHARE_BOX_KIND = 'Screen region to share'
/** The name of both the window kind and its broadcast channel. */
export const REMOTE_CONTROL_NOTIFICATION = 'remote-control-notification'
/** The channel on which a page is notified that the user wants to close its window. */
export const CLOSE_REQUESTED = 'close-requested'
/** The channel on which a page is notified that its window has come up. */
export const WINDOW_SHOWN = 'window-shown'
/** The query parameter that says who started a transcription: "user" or "auto". */
export const STARTED_BY = 'started-by'

// The sign-in providers of the production and the development cloud project
export const OIDC_PROVIDER_ID = 'oidc.tolvane'
export const DEV_OIDC_PROVIDER_ID = 'oidc.tolvan3'
