import { ask } from '@orvelle/shell/x11/x-display.ts'

const [slowKeys, stickyKeys, mouseKeys] = [1 << 1, 1 << 3, 1 << 4]
/** The X server counts from the moment at which it gets to the press. */
const slowKeysMarginMs = 20

/** The desktop's help for users who can't type or point as others do. The X server applies it to members' keys, too. */
export interface TypingAids {
  /** How long a key has to be down to count. */
  slowKeysMs: number
  /** Whether a modifier that is tapped goes with the next key. */
  hasStickyKeys: boolean
  /** Whether the keypad moves the pointer and clicks. */
  hasMouseKeys: boolean
}

export async function readTypingAids(xkb: X11Extension): Promise<TypingAids> {
  const { enabledControls, slowKeysDelay } = await ask<{ enabledControls: number; slowKeysDelay: number }>((answer) =>
    xkb.GetControls(xkb.UseCoreKbd, answer),
  )
  return {
    slowKeysMs: enabledControls & slowKeys ? slowKeysDelay + slowKeysMarginMs : 0,
    hasStickyKeys: (enabledControls & stickyKeys) !== 0,
    hasMouseKeys: (enabledControls & mouseKeys) !== 0,
  }
}
