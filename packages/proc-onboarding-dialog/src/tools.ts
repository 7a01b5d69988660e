import { box, circle } from '@orvelle/lib-components/icons/drawing.ts'

export interface Tool {
  name: string
  /** A white symbol on a coloured tile of 32 × 32. */
  picture?: { color: string; symbol: string }
}

const camera = `${box(7, 11, 13, 10, 2.5)}M21 14.5l4-3v9l-4-3Z`
const people = `${circle(13, 12, 3.5)}${circle(21.5, 13, 2.5)}M6.5 23.5a6.5 6.5 0 0 1 13 0ZM20 17.2a5 5 0 0 1 6.5 4.8v1.5H21a8 8 0 0 0-1-6.3Z`
const speechBubble = 'M11 9h10a4 4 0 0 1 4 4v4a4 4 0 0 1-4 4h-6l-4.5 4v-4A4 4 0 0 1 7 17v-4a4 4 0 0 1 4-4Z'

/** The tools that the welcome compares with, in the order of their turns. */
export const tools: Tool[] = [
  { name: 'Zoom', picture: { color: 'var(--blue-1)', symbol: camera } },
  { name: 'Teams', picture: { color: 'light-dark(#5f35a8, #8f7be8)', symbol: people } },
  { name: 'Slack', picture: { color: 'var(--primary-50)', symbol: speechBubble } },
  { name: 'Pairing Tools' },
]
