/** One path of an icon. Without a colour of its own it inherits the icon's. */
export interface Shape {
  path: string
  fill: string
  stroke: string
  width?: number
}

export interface Drawing {
  /** Width and height in page pixels; one unit of a path is one pixel. */
  size: readonly [width: number, height: number]
  shapes: readonly Shape[]
  /** The icon's fixed colour; without one it is drawn in the colour of the text around it. */
  color?: string
  /** The colour of a bar across the icon, from its top left to its lower right corner. */
  slash?: string
  /** The overrides that apply while the icon is active. */
  active?: Partial<Drawing>
  attributes?: { id?: string; class?: string }
}

/** The stroke width of all icons, except a few small ones that need thinner lines. */
const lineWidth = 1.5

export const line = (path: string, width = lineWidth): Shape => ({ path, fill: 'none', stroke: 'currentColor', width })

export const solid = (path: string, color = 'currentColor'): Shape => ({ path, fill: color, stroke: 'none' })

/** A filled shape whose corners are rounded like those of a stroke. */
export const soft = (path: string, width = lineWidth): Shape => ({ ...line(path, width), fill: 'currentColor' })

export const circle = (x: number, y: number, radius: number) =>
  `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0 ${-2 * radius} 0Z`

export const box = (x: number, y: number, width: number, height: number, radius: number) => {
  const corner = (toX: number, toY: number) => `a${radius} ${radius} 0 0 1 ${toX * radius} ${toY * radius}`
  const across = width - 2 * radius
  const down = height - 2 * radius
  return `M${x + radius} ${y}h${across}${corner(1, 1)}v${down}${corner(-1, 1)}h${-across}${corner(-1, -1)}v${-down}${corner(1, -1)}Z`
}
