import { platform } from '../process/platform.ts'

/** The keys of each command; "CommandOrControl" is the command key on macOS and Control elsewhere. */
export const shortcuts = {
  OpenSettings: ['CommandOrControl', ','],
  NewSession: ['CommandOrControl', 'Shift', 'N'],
  LeaveSession: ['CommandOrControl', 'Shift', 'L'],
  JoinSession: ['CommandOrControl', 'Shift', 'J'],
  InviteTeam: ['CommandOrControl', 'Shift', 'I'],
  /** The label for both commands that cycle the view. */
  ChangeVideoLayout: ['CommandOrControl', '+/-'],
  InviteParticipants: ['CommandOrControl', 'Shift', 'I'],
  ToggleMic: ['CommandOrControl', 'Shift', 'M'],
  ToggleVideo: ['CommandOrControl', 'Shift', 'V'],
  ToggleScreen: ['CommandOrControl', 'Shift', 'D'],
  ToggleRemoteControl: ['CommandOrControl', 'Shift', 'R'],
  CycleViewForward: ['CommandOrControl', '+'],
  CycleViewBackward: ['CommandOrControl', '-'],
  SharePairshell: ['CommandOrControl', 'Shift', 'T'],
  NewScreenRegion: ['CommandOrControl', 'Shift', 'S'],
  ToggleChat: ['CommandOrControl', 'Shift', 'C'],
} satisfies Record<string, readonly string[]>

export type ShortcutName = keyof typeof shortcuts

/** The same table with "CommandOrControl" resolved for this platform. */
export const platformShortcuts = Object.fromEntries(
  Object.entries(shortcuts).map(([command, keys]) => [
    command,
    keys.map((key) => (key === 'CommandOrControl' ? (platform.isMacOS() ? 'cmd' : 'ctrl') : key)),
  ]),
) as Record<ShortcutName, string[]>

/** Such as " (CTRL + SHIFT + M)", or " (⌘⇧M)" on macOS. */
export function formatShortcut(keys: readonly string[], hasBlankInFront = true, isMacOS = platform.isMacOS()): string {
  const symbols: Record<string, string> = isMacOS ? { CommandOrControl: '⌘', Shift: '⇧' } : { CommandOrControl: 'CTRL' }
  const text = keys.map((key) => symbols[key] ?? key.toUpperCase()).join(isMacOS ? '' : ' + ')
  return `${hasBlankInFront ? ' ' : ''}(${text})`
}
