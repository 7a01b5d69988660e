import { Clipboard } from '@orvelle/shell/system/clipboard.ts'
import { expect, test } from 'vitest'
import { LentClipboard } from './lent-clipboard.ts'

/** The member works in window 5, and the user keeps "private" in the clipboard. */
function setUp() {
  const desktop = { focus: 5, isBeforeUser: false, onFocusMoved: async () => {} }
  const clipboard = new Clipboard()
  clipboard.writeText('private')
  const lent = new LentClipboard(clipboard, {
    takeKeyboard: async () => (desktop.focus === 5 ? 5 : undefined),
    hasKeyboard: async (window) => window === desktop.focus,
    followFocus: (onMoved) => ((desktop.onFocusMoved = onMoved), () => {}),
    get isBeforeUser() {
      return desktop.isBeforeUser
    },
    pressKey: async (_member, _target, isStillWanted) => isStillWanted!(),
  })
  const moveFocus = (isBeforeUser: boolean) => {
    Object.assign(desktop, { focus: 6, isBeforeUser })
    return desktop.onFocusMoved()
  }
  return { clipboard, lent, moveFocus }
}

const paste = { window: 5, key: 'v', modifiers: ['Control' as const] }

test('the user has the clipboard back as soon as they turn to another window, and it stays theirs', async () => {
  const { clipboard, lent, moveFocus } = setUp()
  expect(await lent.setAside('bob', { window: 5 })).toBe(true)
  lent.offerPaste('from bob')
  expect(clipboard.readText()).toBe('from bob')

  await moveFocus(false)
  expect(clipboard.readText()).toBe('private')
  lent.offerPaste('from bob')
  expect(await lent.pressPaste('bob', paste, 'from bob')).toBe(false)
  clipboard.writeText('copied elsewhere')
  expect(await lent.readCopy()).toBeUndefined()
  lent.restore()
  expect(await lent.setAside('bob', { window: 5 })).toBe(false)
  expect(clipboard.readText()).toBe('copied elsewhere')
})

test("a member keeps what they had copied when the user's next key comes", async () => {
  const { clipboard, lent, moveFocus } = setUp()
  await lent.setAside('bob', { window: 5 })
  clipboard.writeText('cut by bob')
  await moveFocus(true)
  expect([await lent.readCopy(), clipboard.readText()]).toEqual(['cut by bob', 'private'])
})

test("the user's own copy out of a member's window outlasts a loan, and doesn't replace a newer one", async () => {
  const { clipboard, lent } = setUp()
  const count = lent.countCopies()
  await lent.setAside('bob', { window: 5 })
  clipboard.emit('copied')
  lent.answerCopy('answer', count)
  lent.restore()
  expect(clipboard.readText()).toBe('answer')

  clipboard.writeText('invite link')
  lent.answerCopy('late answer', count)
  expect(clipboard.readText()).toBe('invite link')
})
