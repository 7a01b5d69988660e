/** The ids (for a few controls, the classes) by which automation finds a control. Pages always use these constants. */

// Every window
export const CLOSE_BUTTON_ID = 'close-button'
export const MINIMIZE_BUTTON_ID = 'minimize-button'

// Main Menu: signing in
export const CONTINUE_WITH_GOOGLE_ID = 'continue-with-google'
export const CONTINUE_WITH_EMAIL_ID = 'continue-with-email'

// E-mail sign-in
export const USER_EMAIL_INPUT_ID = 'user-email-input'
export const USER_EMAIL_CONTINUE_ID = 'user-email-continue'
export const USER_SIGN_IN_PW_ID = 'user-sign-in-pw'
export const USER_SIGN_IN_SUBMIT_BUTTON_ID = 'user-sign-in-submit-button'

// First run
export const ONBOARDING_GOT_A_LINK_BUTTON_ID = 'onboarding-got-a-link-button'
export const ONBOARDING_CREATE_FIRST_ORVELLE_BUTTON_ID = 'onboarding-create-first-orvelle-button'
export const AV_PICKER_JOIN_ORVELLE_BUTTON_ID = 'av-picker-join-orvelle-button'

// Main Menu: rooms, sheets and profile
export const ORVELLE_LIST_ID = 'orvelle-list'
export const ORVELLE_LIST_ITEM_ID = 'orvelle-list-item'
export const ORVELLE_ITEM_FAVORITE_BUTTON_ID = 'orvelle-item-favorite-button'
export const OPEN_ORVELLE_ACTIONS_SHEET_BUTTON_ID = 'open-orvelle-actions-sheet-button'
export const OPEN_CREATE_SHEET_BUTTON_ID = 'open-create-sheet-button-id'
export const OPEN_JOIN_SHEET_BUTTON_ID = 'open-join-sheet-button-id'
export const OPEN_ADD_COLLABORATORS_SHEET_BUTTON_ID = 'open-add-collaborators-sheet-button'
export const ORVELLES_FILTER_INPUT_ID = 'orvelles-filter-input'
export const ORVELLES_FILTER_CLEAR_INPUT_ID = 'orvelles-filter-clear-input'
export const MAIN_MENU_SETTINGS_BUTTON_ID = 'main-menu-settings-button'
export const ORVELLE_ACTION_EDIT_ORVELLE_ID = 'orvelle-action-edit-orvelle'
export const ORVELLE_ACTION_LEAVE_ORVELLE_ID = 'orvelle-action-leave-orvelle'
export const ORVELLE_ACTION_INVITE_TO_ORVELLE_ID = 'orvelle-action-invite-to-orvelle'
export const JOIN_SHEET_CANCEL_BUTTON_ID = 'join-sheet-cancel-button'
export const JOIN_SHEET_SUBMIT_BUTTON_ID = 'join-sheet-submit-button'
export const JOIN_SHEET_INPUT_ID = 'join-sheet-input-id'
export const CREATE_SHEET_CANCEL_BUTTON_ID = 'create-sheet-cancel-button'
export const CREATE_SHEET_SUBMIT_BUTTON_ID = 'create-sheet-submit-button'
export const CREATE_SHEET_NAME_INPUT_ID = 'create-sheet-name-input'
export const CREATE_SHEET_TOGGLE_JOIN_ON_CREATE_ID = 'create-sheet-toggle-join-on-create'
export const ADD_COLLABORATORS_EMAIL_INPUT_ID = 'add-collaborators-email-input'
export const ADD_COLLABORATORS_SEND_EMAILS_BUTTON_ID = 'add-collaborators-send-emails-button'
export const PROFILE_MENU_OPEN_SETTINGS_BUTTON_ID = 'profile-menu-open-settings-button'
export const PROFILE_MENU_OPEN_YOUR_ACCOUNT_BUTTON_ID = 'profile-menu-open-your-account-button'
export const PROFILE_MENU_OPEN_GET_HELP_BUTTON_ID = 'profile-menu-open-get-help-button'
export const PROFILE_MENU_OPEN_INVITE_OTHERS_BUTTON_ID = 'profile-menu-open-invite-others-button'
export const PROFILE_MENU_OPEN_SIGN_OUT_BUTTON_ID = 'profile-menu-open-sign-out-button'
export const PROFILE_MENU_OPEN_QUIT_BUTTON_ID = 'profile-menu-open-quit-button'

// Invitations
export const EMAIL_INVITE_ORVELLE_EMAIL_LIST_INPUT_ID = 'email-invite-orvelle-email-list-input-id'
export const EMAIL_INVITE_ORVELLE_SEND_EMAILS_BUTTON_ID = 'email-invite-orvelle-send-emails-button-id'
export const INVITE_DIALOG_JOIN_LINK_ID = 'invite-dialog-join-link'
export const IYT_EMAIL_1_ID = 'iyt-email-1'
export const IYT_EMAIL_2_ID = 'iyt-email-2'
export const IYT_EMAIL_3_ID = 'iyt-email-3'
export const IYT_EMAIL_4_ID = 'iyt-email-4'
export const IYT_SEND_EMAILS_BUTTON_ID = 'iyt-send-emails-button'
export const IYT_SKIP_BUTTON_ID = 'iyt-skip-button'

// Session window
export const LEAVE_ID = 'leave'
export const BUTTON_FOR_BUTTONS_ID = 'button-for-buttons'
export const REMOTE_CONTROL_BUTTON_ID = 'remote-control-button'
export const LOCAL_USER_REMOTE_CONTROL_ENABLED_ID = 'local-user-remote-control-enabled'
export const LOCAL_USER_REMOTE_CONTROL_DISABLED_ID = 'local-user-remote-control-disabled'
export const VIEW_BUTTON_ID = 'view-button'
export const OPEN_COMPACT_VIEW_BUTTON_ID = 'open-compact-view-button'
export const OPEN_GALLERY_VIEW_BUTTON_ID = 'open-gallery-view-button'
export const OPEN_HORIZONTAL_VIEW_BUTTON_ID = 'open-horizontal-view-button'
export const OPEN_WIDE_VIEW_BUTTON_ID = 'open-wide-view-button'
export const SHARING_OPEN_USER_SETTINGS_DIALOG_BUTTON_ID = 'sharing-open-user-settings-dialog-button'
export const OPEN_CALL_QUALITY_DIALOG_BUTTON_ID = 'open-call-quality-dialog-button'
export const SHARE_FULL_DESKTOP_TOGGLE_ID = 'share-full-desktop-toggle'
export const SHARE_PAIRSHELL_BUTTON_ID = 'share-pairshell-button'
export const SHARING_BOT_USER_ID = 'sharing-bot-user'
export const SHARING_BOT_FLOW_OPEN_TTT_BUTTON_ID = 'sharing-bot-flow-open-ttt-button'

// Tutorial
export const EMPTY_TIC_TAC_TOE_CELL_ID = 'empty-tic-tac-toe-cell'
export const TIC_TAC_TOE_USE_CASES_WRAPPER_ID = 'tic-tac-toe-use-cases-wrapper'

// Window sharing
export const WINDOW_SHARING_DIALOG_SHARE_FULL_DESKTOP_BUTTON_ID = 'window-sharing-dialog-share-full-desktop-button'
export const WINDOW_SHARING_DIALOG_SUBMIT_BUTTON_ID = 'window-sharing-dialog-submit-button'

// User settings
export const USER_SETTINGS_WINDOW_PICKER_CHECKBOX_ID = 'user-settings-window-picker-checkbox'
export const USER_SETTINGS_WATERMARK_CHECKBOX_ID = 'user-settings-watermark-checkbox'
export const USER_SETTINGS_REMOTE_CONTROL_CHECKBOX_ID = 'user-settings-remote-control-checkbox'
export const USER_SETTINGS_REMOTE_CONTROL_RECEIVED_CHECKBOX_ID = 'user-settings-remote-control-received-checkbox'
export const USER_SETTINGS_SHARING_WINDOW_ALWAYS_ON_TOP_ID = 'user-settings-sharing-window-always-on-top'
// No element carries the next four.
export const USER_SETTINGS_MOVE_ORVELLE_ON_SHARE_ID = 'user-settings-move-orvelle-on-share'
export const THEME_USE_SYSTEM_SETTING_RADIO_BUTTON_ID = 'theme-radio-button-use-system-setting'
export const THEME_USE_LIGHT_RADIO_BUTTON_ID = 'theme-radio-button-use-light-theme'
export const THEME_USE_DARK_RADIO_BUTTON_ID = 'theme-radio-button-use-dark-theme'
export const ENABLE_SHORTCUTS_ID = 'enable-shortcuts'
export const INTEGRATIONS_GENERATE_TOKEN_BUTTON_ID = 'integrations-generate-token-button'
export const INTEGRATIONS_TOKEN_NAME_INPUT_ID = 'integrations-token-name-input'
export const TOKEN_ID = 'token'
export const API_KEY_ID = 'api-key'

/** The entries of the settings dialog's menu, by tab. */
export const userSettingsTabActivatorIds = {
  display: 'activate-display-tab-button',
  general: 'activate-general-tab-button',
  profile: 'activate-profile-tab-button',
  audio: 'activate-audio-tab-button',
  camera: 'activate-camera-tab-button',
  integrations: 'activate-integrations-tab-button',
  support: 'activate-support-tab-button',
  shortcuts: 'activate-shortcuts-tab-button',
  'windows-mouse': 'activate-windows-mouse-tab-button',
}

export const buildListItemId = (name: string, suffix?: string) => withSuffix(`${ORVELLE_LIST_ITEM_ID}-${name}`, suffix)

export const buildListItemActionsId = (name: string, suffix?: string) =>
  withSuffix(`orvelle-list-item-actions-button-${name}`, suffix)

const withSuffix = (id: string, suffix?: string) => (suffix ? `${id}-${suffix}` : id)
