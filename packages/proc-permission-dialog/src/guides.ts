import type { PermissionInstruction } from '@orvelle/lib-ipc/contracts/types/onboarding.ts'

export interface Guide {
  title: string
  /** The pane of the system settings that the guide leads to. */
  pane: string
  note: string
  path: string
  laterSteps: string[]
}

const unlock = 'Click on the lock and follow the prompts.'
const confirm = 'Enter your macOS user and password and click "Modify Settings".'
const refresh = 'This screen will refresh automatically once you’re done.'

const accessibility = { title: 'Remote Control Permissions', pane: 'Accessibility' }
const screenRecording = {
  title: 'Screen Sharing Permissions',
  pane: 'Screen Recording',
  note: "NOTE: Don't worry, no one will be able to see your windows until you activate screen sharing in a Orvelle.",
  path: 'Open “System Preferences › Security & Privacy › Screen Recording”',
}

/** The system settings were redesigned in macOS 13 (Ventura), so each guide has two variants. */
export const guides: Record<PermissionInstruction, { classic: Guide; ventura: Guide }> = {
  AccessibilityInstructions: {
    classic: {
      ...accessibility,
      note: 'NOTE: Rest assured, no one will be able control your windows until you share them.',
      path: 'Open System Preferences › Security & Privacy',
      laterSteps: [
        unlock,
        "Click the checkbox next to 'Orvelle'.",
        'Close the Security & Privacy window once you’re done.',
      ],
    },
    ventura: {
      ...accessibility,
      note: "NOTE: Don't worry, no one will be able to control any of your windows until you share them in a Orvelle.",
      path: 'Open System Settings > Security & Privacy > Accessibility',
      laterSteps: [
        'Enable the toggle next to Orvelle',
        confirm,
        "This screen will refresh automatically once you're done.",
      ],
    },
  },
  ScreenShareInstructions: {
    classic: { ...screenRecording, laterSteps: [unlock, 'Click on the checkbox next to Orvelle.', refresh] },
    ventura: { ...screenRecording, laterSteps: ['Enable the toggle next to Orvelle.', confirm, refresh] },
  },
}
