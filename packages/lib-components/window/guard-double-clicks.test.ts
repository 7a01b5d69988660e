// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { guardDoubleClicks } from './guard-double-clicks.ts'

test('the second click of a double click reaches only what the first one hit', () => {
  document.body.innerHTML = ['star', 'sign-in', 'cancel', 'revoke'].map((id) => `<button id="${id}"></button>`).join('')
  const clicks: string[] = []
  document.body.addEventListener('click', ({ target }) => clicks.push((target as Element).id))
  const revoke = document.getElementById('revoke')!
  revoke.onclick = () => (revoke.textContent = 'Confirm')
  guardDoubleClicks()
  for (const [id, screenX] of [
    ['star', 0],
    ['star', 0],
    ['sign-in', 50],
    ['cancel', 51],
    ['cancel', 90],
    ['revoke', 150],
    ['revoke', 150],
  ] as const) {
    for (const type of ['mousedown', 'click']) {
      document.getElementById(id)!.dispatchEvent(new MouseEvent(type, { detail: 1, screenX, bubbles: true }))
    }
  }
  expect(clicks).toEqual(['star', 'star', 'sign-in', 'cancel', 'revoke'])
})
