// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { guardPresses } from './guard-presses.ts'

test('a double click counts as one, a later click takes it back, and only a key or a screen reader leaves the focus', () => {
  document.body.innerHTML = '<button></button>'
  const button = document.querySelector('button')!
  const clicks: number[] = []
  button.onclick = ({ timeStamp }) => clicks.push(timeStamp)
  guardPresses()
  for (const [timeStamp, detail] of [
    [1000, 1],
    [1200, 2],
    [1400, 3],
    [1450, 0],
  ] as const) {
    button.focus()
    for (const type of ['mouseup', 'click']) {
      const event = new MouseEvent(type, { detail, bubbles: true })
      button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
    }
    expect(document.activeElement).toBe(detail === 0 ? button : document.body)
  }
  expect(clicks).toEqual([1000, 1400, 1450])
})
