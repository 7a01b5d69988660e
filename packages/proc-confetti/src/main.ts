import { getUrlQueryParam } from '@orvelle/lib-ipc/links/get-url-query-param.ts'
import JSConfetti from 'js-confetti'

const winEmojis = ['🤪', '🙃', '😀', '😁', '🎉', '🎊']
const loseEmojis = ['😡', '🤬', '💩', '😠', '😫', '😭']
const burstsAtMs = [1000, 2000, 3000, 4000]
const closeAtMs = 6000

addEventListener('load', () => {
  const emojis = getUrlQueryParam('won') === 'true' ? winEmojis : loseEmojis
  const confetti = new JSConfetti()
  for (const delayMs of burstsAtMs) setTimeout(() => void confetti.addConfetti({ emojis }), delayMs)
  setTimeout(() => window.close(), closeAtMs)
})
