import { box, circle } from '@orvelle/lib-components/icons/drawing.ts'

// Each pictogram is one stroked path in a square of 111 units.

const person = (x: number) => `${circle(x, 63, 6.5)}M${x - 12} 86a12 10 0 0 1 24 0`

export const CodingInterviews = `M41 26l-10 9 10 9M70 26l10 9-10 9M59 24l-7 22${person(40)}${person(71)}`

export const Debugging =
  `${circle(50, 50, 26)}M69 69l15 15${box(43, 41, 14, 20, 7)}` +
  'M46 41l-2-5M54 41l2-5M43 47l-6-2M57 47l6-2M43 55l-6 2M57 55l6 2'

export const OnboardingAndMentoring =
  `${box(23, 29, 54, 43, 5)}M23 44h54M32 36.5h.1M39 36.5h.1M46 36.5h.1` +
  'M84 40a5 5 0 0 1 4 5v33a5 5 0 0 1-5 5H39a5 5 0 0 1-5-4'

export const PairProgramming =
  `${box(22, 29, 67, 45, 5)}M55.5 74v11M42 85h27` + 'M35 40v19l5.5-5.5H49ZM63 45v19l5.5-5.5H77Z'

export const RemoteHybridTeamMeetings =
  'M49 63h-7L31 73V63a8 8 0 0 1-8-8V37a8 8 0 0 1 8-8h35a8 8 0 0 1 8 8v9M35 42h26M35 51h9' +
  'M62 53h20a7 7 0 0 1 7 7v10a7 7 0 0 1-7 7v8l-9-8H62a7 7 0 0 1-7-7V60a7 7 0 0 1 7-7Z'

export const StandupsAndSprintDemos =
  'M49 30H36a6 6 0 0 0-6 6v46a6 6 0 0 0 6 6h24a6 6 0 0 0 6-6v-9M44 80h8' +
  'M52 50c6-15 17-23 32-23 0 15-8 26-23 32ZM71 40h.1M57 41l-10 1-4 6 9 2M70 54l-1 10-6 4-2-9M50 61l-8 8'
