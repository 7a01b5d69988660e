export type PermissionInstruction = 'ScreenShareInstructions' | 'AccessibilityInstructions'
