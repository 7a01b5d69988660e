/** The modifiers that were held with a key; a key's `flags` are the sum. */
export const KeyModifierFlags = { NONE: 0, META: 1, SHIFT: 2, ALT: 4, CONTROL: 8 } as const
