import { box, circle, type Drawing, line, soft, solid } from './drawing.ts'

const white = 'var(--primary-0)'
const off = 'var(--primary-40)'
const error = 'var(--error)'

const person = 'M1.75 13.25c0-2.4 1.8-4 4.25-4s4.25 1.6 4.25 4'
const personWithPlus = [line(circle(6, 4.75, 2.5)), line(`${person}M12.75 4.75v4.5M10.5 7h4.5`)]
const eye = [line('M1.25 8S3.5 3.25 8 3.25 14.75 8 14.75 8 12.5 12.75 8 12.75 1.25 8 1.25 8Z'), line(circle(8, 8, 2))]
const stand = line('M3.25 7.25a4.75 4.75 0 0 0 9.5 0M8 12v2.25M5.75 14.25h4.5')
const speaker = 'M1.25 5.5h3L9 1.75v12.5L4.25 10.5h-3Z'
const capsule = box(5.75, 1.25, 4.5, 8, 2.25)
const lens = 'M11 7.25 14.25 5v6L11 8.75Z'
const pointer = 'M3 2.5 13.25 6.75 8.75 8.5 7 13Z'
const star =
  'M13.5 1.75 16.94 9.26 25.15 10.21 19.07 15.81 20.7 23.91 13.5 19.86 6.3 23.91 7.93 15.81 1.85 10.21 10.06 9.26Z'

// On whole pixels, or their edges would blur.
const bars = [box(0, 7, 2, 5, 1), box(5, 3, 2, 9, 1), box(10, 0, 2, 12, 1)]

/** Three rising bars, of which the first few are full. */
const qualityBars = (full: number, color = 'light-dark(var(--primary-80), var(--primary-5))'): Drawing => ({
  size: [12, 12],
  color,
  shapes: bars.map((bar, index) =>
    index < full ? solid(bar) : solid(bar, 'light-dark(var(--primary-20), var(--primary-50))'),
  ),
})

/** Every icon of the product by the name that the screens use. */
export const drawings = {
  AddConnection: { size: [16, 16], color: 'var(--primary-50)', shapes: personWithPlus },
  AddIcon: { size: [16, 16], shapes: [line(circle(8, 8, 6.25)), line('M8 5.25v5.5M5.25 8h5.5')] },
  AiStar: {
    size: [13, 13],
    shapes: [
      solid('M6.5 0C7.1 3.9 9.1 5.9 13 6.5 9.1 7.1 7.1 9.1 6.5 13 5.9 9.1 3.9 7.1 0 6.5 3.9 5.9 5.9 3.9 6.5 0Z'),
    ],
  },
  ArrowDown: { size: [10, 10], shapes: [line('M5 1v8M2 6l3 3 3-3', 1)] },
  ArrowUp: { size: [10, 10], shapes: [line('M5 9V1M2 4l3-3 3 3', 1)] },
  ArrowsIn: { size: [16, 16], shapes: [line('M13.5 2.5l-4 4m0-3.5v3.5H13M2.5 13.5l4-4m0 3.5V9.5H3')] },
  ArrowsOut: { size: [16, 16], shapes: [line('M9.5 6.5l4-4m0 3.5V2.5H10M6.5 9.5l-4 4m0-3.5v3.5H6')] },
  Back: {
    size: [16, 16],
    color: 'var(--text-color)',
    shapes: [line('M10.25 2.75 5 8l5.25 5.25')],
    attributes: { id: 'back-button' },
  },
  BackgroundBlur: {
    size: [18, 16],
    color: off,
    active: { color: 'var(--black)' },
    shapes: [
      line(box(0.75, 0.75, 16.5, 14.5, 2.5)),
      soft(circle(9, 5.5, 1.5)),
      soft('M5.75 12.25c0-1.75 1.25-2.75 3.25-2.75s3.25 1 3.25 2.75Z'),
      line('M3.5 4.25h1.75M3.5 7.25h1.25M12.75 4.25h1.75M13.25 7.25h1.25', 1),
    ],
    attributes: { class: 'blur-icon' },
  },
  BadCallQuality: qualityBars(1, error),
  Bird: {
    size: [16, 16],
    shapes: [soft('M1.25 5.5 8 7.5V6a3 3 0 0 1 5.6-1.5l1.4 1-1.1.75C13.9 11 11.5 13 8 13c-4 0-6.25-3-6.75-7.5Z', 1)],
  },
  Camera: {
    size: [16, 16],
    color: off,
    slash: error,
    shapes: [line(box(1.25, 3.75, 9.75, 8.5, 2)), line(lens)],
    active: { color: white, slash: undefined, shapes: [soft(box(1.25, 3.75, 8.5, 8.5, 1.5)), soft(lens)] },
  },
  CaretSquareDown: { size: [16, 16], shapes: [line(box(1.75, 1.75, 12.5, 12.5, 2)), solid('M4.75 6.25h6.5L8 10.5Z')] },
  CaretSquareRight: { size: [16, 16], shapes: [line(box(1.75, 1.75, 12.5, 12.5, 2)), solid('M6.25 4.75v6.5L10.5 8Z')] },
  ChatBubble: {
    size: [22, 22],
    shapes: [
      line(
        'M6 4.75h10a2.25 2.25 0 0 1 2.25 2.25v6A2.25 2.25 0 0 1 16 15.25h-5l-3.75 3v-3H6A2.25 2.25 0 0 1 3.75 13V7A2.25 2.25 0 0 1 6 4.75Z',
      ),
    ],
  },
  Checkmark: { size: [16, 16], shapes: [line('M2.75 8.5 6.25 12l7-7.5')] },
  CloseIcon: { size: [14, 14], color: 'var(--cross)', shapes: [line('M3 3l8 8M11 3l-8 8')] },
  CursorIcon: { size: [16, 16], shapes: [line(pointer)], active: { shapes: [soft(pointer)] } },
  DefaultUserAvatar: {
    size: [13, 14],
    shapes: [line(circle(6.5, 3.75, 2.75)), line('M1 13v-.75A3.25 3.25 0 0 1 4.25 9h4.5A3.25 3.25 0 0 1 12 12.25V13')],
  },
  DismissNotificationsIcon: {
    size: [12, 14],
    color: 'var(--primary-10)',
    slash: 'currentColor',
    shapes: [
      solid(
        'M6 1a4 4 0 0 1 4 4c0 3 .6 4.1 1.3 4.9.4.5.1 1.1-.5 1.1H1.2c-.6 0-.9-.6-.5-1.1C1.4 9.1 2 8 2 5a4 4 0 0 1 4-4ZM4.4 12h3.2a1.6 1.6 0 0 1-3.2 0Z',
      ),
    ],
  },
  DropdownCaret: { size: [10, 7], color: 'var(--primary-60)', shapes: [line('M1.5 1.75 5 5.25l3.5-3.5')] },
  EditPencil: { size: [8, 8], color: 'var(--primary-50)', shapes: [line('M5.25 1.25l1.5 1.5L2.5 7H1V5.5Z', 1)] },
  Email: {
    size: [17, 16],
    color: 'var(--primary-50)',
    shapes: [line(box(1.25, 2.75, 14.5, 10.5, 2)), line('M1.75 4.5 8.5 9l6.75-4.5')],
  },
  EmailVerificationIcon: {
    size: [42, 30],
    color: 'var(--envelope)',
    shapes: [
      solid('M3.5 0h35c1 0 1.9.4 2.5 1L22.6 16a2.5 2.5 0 0 1-3.2 0L1 1C1.6.4 2.5 0 3.5 0Z'),
      solid('M0 3.4 17.8 18a5 5 0 0 0 6.4 0L42 3.4v23.1a3.5 3.5 0 0 1-3.5 3.5h-35A3.5 3.5 0 0 1 0 26.5Z'),
    ],
  },
  ExcellentCallQuality: qualityBars(3),
  Exit: {
    size: [16, 16],
    color: white,
    shapes: [line('M6.25 2.25h-2a2 2 0 0 0-2 2v7.5a2 2 0 0 0 2 2h2M6.5 8h7.25M10.75 5l3 3-3 3')],
  },
  Eye: { size: [16, 16], shapes: eye },
  Following: { size: [16, 16], shapes: [line(circle(6, 4.75, 2.5)), line(`${person}M10.75 7l1.5 1.5L15 5.5`)] },
  GoodCallQuality: qualityBars(2),
  Google: {
    size: [25, 24],
    shapes: [
      solid(circle(12.5, 12, 12), white),
      solid(
        'M19.76 10.6H12.5v3h4.31A4.6 4.6 0 0 1 15.08 15.81L17.06 17.83A7.4 7.4 0 0 0 19.76 10.6Z',
        'var(--google-blue)',
      ),
      solid('M17.06 17.83A7.4 7.4 0 0 1 5.91 15.36L8.4 14.09A4.6 4.6 0 0 0 15.33 15.62Z', 'var(--google-green)'),
      solid('M5.91 15.36A7.4 7.4 0 0 1 5.91 8.64L8.4 9.91A4.6 4.6 0 0 0 8.4 14.09Z', 'var(--google-yellow)'),
      solid('M5.91 8.64A7.4 7.4 0 0 1 17.73 6.77L15.75 8.75A4.6 4.6 0 0 0 8.4 9.91Z', 'var(--google-red)'),
    ],
  },
  GoogleCalendar: {
    size: [18, 18],
    shapes: [
      solid('M2 0h12v4H4v10H0V2A2 2 0 0 1 2 0Z', 'var(--google-blue)'),
      solid('M14 0h2a2 2 0 0 1 2 2v12h-4Z', 'var(--google-yellow)'),
      solid('M0 14h14v4H2a2 2 0 0 1-2-2Z', 'var(--google-green)'),
      solid('M14 14h4l-4 4Z', 'var(--google-red)'),
      solid('M4 4h10v10H4Z', white),
      {
        ...line('M6 7.1a1.35 1.35 0 1 1 1.2 1.9 1.35 1.35 0 1 1-1.3 1.9M10.2 7l1.6-1v6', 1.1),
        stroke: 'var(--google-blue)',
      },
    ],
  },
  HamburgerIcon: { size: [10, 10], color: '#a8a8a8', shapes: [0, 4, 8].map((y) => solid(box(0, y, 10, 2, 1))) },
  Hide: { size: [16, 16], shapes: eye, slash: 'currentColor' },
  InfoIcon: {
    size: [13, 13],
    color: 'var(--text-color)',
    shapes: [line(circle(6.5, 6.5, 5.75), 1.25), line('M6.5 6.25v3', 1.25), solid(circle(6.5, 4, 0.8))],
  },
  InviteIcon: { size: [16, 16], shapes: personWithPlus },
  InviteUser: {
    size: [20, 20],
    color: white,
    shapes: [line(circle(7.75, 6, 3)), line('M2.25 16.75c0-3.25 2.25-5 5.5-5s5.5 1.75 5.5 5M15.75 6.25v5.5M13 9h5.5')],
  },
  LinkIcon: {
    size: [16, 16],
    shapes: [
      line(
        'M6.75 9.25a3 3 0 0 0 4.25 0L13.25 7A3 3 0 0 0 9 2.75L8 3.75M9.25 6.75a3 3 0 0 0-4.25 0L2.75 9A3 3 0 0 0 7 13.25l1-1',
      ),
    ],
  },
  LinkOut: {
    size: [16, 16],
    shapes: [line('M6.5 3H4a2 2 0 0 0-2 2v7a2 2 0 0 0 2 2h7a2 2 0 0 0 2-2V9.5M7.5 8.5 14 2M10 2h4v4')],
  },
  MenuIcon: {
    size: [16, 16],
    shapes: [3.25, 8, 12.75].map((y) => solid(circle(8, y, 1.25))),
    attributes: { class: 'menu-icon' },
  },
  Microphone: {
    size: [16, 16],
    color: off,
    slash: error,
    shapes: [line(capsule), stand],
    active: { color: white, slash: undefined, shapes: [soft(capsule), stand] },
  },
  More: { size: [16, 16], shapes: [2.5, 8, 13.5].map((x) => solid(circle(x, 8, 1.6))) },
  NoBackgroundBlur: {
    size: [15, 12],
    color: off,
    active: { color: 'var(--black)' },
    slash: 'currentColor',
    shapes: [line(box(0.75, 0.75, 13.5, 10.5, 2))],
  },
  Outlook: {
    size: [18, 18],
    shapes: [
      solid(box(5, 2, 13, 14, 1.5), 'var(--outlook-sky)'),
      { ...line('M7 6.5l4.75 3.25L17 6.5', 1.1), stroke: white },
      solid(box(0, 4, 10, 10, 1.5), 'var(--outlook-blue)'),
      { ...line(circle(5, 9, 2.25)), stroke: white },
    ],
  },
  Pairshell: { size: [16, 16], shapes: [line(box(1.25, 2.25, 13.5, 11.5, 2)), line('M4.5 6l2 2-2 2M8.5 10.25h3')] },
  Pause: { size: [10, 10], shapes: [soft('M1.75 .75h1.5v8.5h-1.5ZM6.75 .75h1.5v8.5h-1.5Z')] },
  Pencil: { size: [16, 16], shapes: [line('M10.75 1.75l2.5 2.5L6 11.5H3.5V9ZM2 14.5h12')] },
  PhoneIcon: {
    size: [13, 13],
    color: 'var(--accents-2)',
    shapes: [
      line(
        'M2.5 1.25h1.9l1.1 2.9-1.4 1a8.4 8.4 0 0 0 3.75 3.75l1-1.4 2.9 1.1v1.9c0 .7-.55 1.25-1.25 1.25C5.5 11.75 1.25 7.5 1.25 2.5c0-.7.55-1.25 1.25-1.25Z',
        1.1,
      ),
    ],
  },
  Play: { size: [10, 10], shapes: [soft('M1.75 .75 9 5 1.75 9.25Z')] },
  PlusIcon: { size: [16, 16], shapes: [line('M8 2.75v10.5M2.75 8h10.5')] },
  RemoteControl: {
    size: [16, 16],
    color: off,
    shapes: [line(pointer), { ...line('M2 13 14 2'), stroke: error }],
    active: { color: white, shapes: [soft(pointer)] },
  },
  Screen: {
    size: [16, 16],
    shapes: [
      line(
        'M4.75 2.75h-1.5a2 2 0 0 0-2 2v4.5a2 2 0 0 0 2 2h9.5a2 2 0 0 0 2-2v-4.5a2 2 0 0 0-2-2h-1.5M5.25 14.25h5.5M8 8V1.5M5.75 3.5 8 1.25l2.25 2.25',
      ),
    ],
  },
  SearchIcon: { size: [12, 12], shapes: [line(circle(5, 5, 3.75)), line('M7.9 7.9l3.1 3.1')] },
  ShareBox: {
    size: [22, 22],
    shapes: [
      line(
        'M2.75 7V6.25a1.5 1.5 0 0 1 1.5-1.5H5M8.25 4.75h.5M12 4.75h.5M15.5 4.75h.75a1.5 1.5 0 0 1 1.5 1.5V7M2.75 10.25v.5M2.75 14v.75a1.5 1.5 0 0 0 1.5 1.5H5M8.25 16.25h1.5',
      ),
      line('M16.75 11.75v6M13.75 14.75h6'),
    ],
  },
  SharedWindowsIcon: {
    size: [17, 16],
    shapes: [line('M5.25 2.25h8a2 2 0 0 1 2 2v5.5'), soft(box(1.75, 5.75, 10, 8, 1.25))],
  },
  SharingMenuIcon: {
    size: [12, 12],
    color: white,
    shapes: [0, 7].flatMap((x) => [0, 7].map((y) => solid(box(x, y, 5, 5, 1)))),
  },
  Star: { size: [27, 26], color: 'var(--star)', shapes: [line(star)], active: { shapes: [soft(star)] } },
  Tolvane: { size: [28, 28], color: white, shapes: [line('M5 7h18M14 7v14', 4)] },
  UsersIcon: {
    size: [16, 16],
    shapes: [
      line(circle(5.75, 5, 2.5)),
      line('M1.25 13.25c0-2.4 1.8-4 4.5-4s4.5 1.6 4.5 4M10.5 2.7a2.5 2.5 0 0 1 0 4.6M12.25 9.6c1.5.6 2.5 1.9 2.5 3.65'),
    ],
  },
  Volume: {
    size: [18, 16],
    shapes: [line(speaker), line('M16 1 2 15')],
    active: { shapes: [line(speaker), line('M12 5.5a3.5 3.5 0 0 1 0 5M14.5 3a7 7 0 0 1 0 10')] },
  },
  WindowClose: { size: [11, 10], shapes: [line('M1 .5l9 9M10 .5l-9 9', 1)] },
  WindowMinimize: { size: [10, 2], shapes: [solid('M0 .5h10v1H0Z')] },
  compactView: { size: [4, 14], color: 'var(--view-icon)', shapes: [0, 5, 10].map((y) => solid(box(0, y, 4, 4, 1))) },
  horizontalView: {
    size: [14, 14],
    color: 'var(--view-icon)',
    shapes: [0, 8].map((x) => solid(box(x, 1, 6, 12, 1.5))),
  },
  'larger-avatars': {
    size: [10, 10],
    color: 'var(--primary-50)',
    shapes: [0, 6].flatMap((x) => [0, 6].map((y) => solid(box(x, y, 4, 4, 1)))),
  },
  userSettings: {
    size: [12, 12],
    color: off,
    shapes: [
      solid(
        'M4.95 1.73L5.18 0.16L6.82 0.16L7.05 1.73A4.4 4.4 0 0 1 8.28 2.24L9.55 1.29L10.71 2.45L9.76 3.72A4.4 4.4 0 0 1 10.27 4.95L11.84 5.18L11.84 6.82L10.27 7.05A4.4 4.4 0 0 1 9.76 8.28L10.71 9.55L9.55 10.71L8.28 9.76A4.4 4.4 0 0 1 7.05 10.27L6.82 11.84L5.18 11.84L4.95 10.27A4.4 4.4 0 0 1 3.72 9.76L2.45 10.71L1.29 9.55L2.24 8.28A4.4 4.4 0 0 1 1.73 7.05L0.16 6.82L0.16 5.18L1.73 4.95A4.4 4.4 0 0 1 2.24 3.72L1.29 2.45L2.45 1.29L3.72 2.24A4.4 4.4 0 0 1 4.95 1.73ZM6 4.2a1.8 1.8 0 1 0 0 3.6a1.8 1.8 0 1 0 0-3.6Z',
      ),
    ],
  },
  verticalView: {
    size: [14, 14],
    color: 'var(--view-icon)',
    shapes: [0, 8].map((y) => solid(box(1, y, 12, 6, 1.5))),
  },
} satisfies Record<string, Drawing>

export type IconName = keyof typeof drawings
