import { EventEmitter } from 'node:events'
import type { Display } from 'electron'

class Screen extends EventEmitter {
  getPrimaryDisplay(): Pick<Display, 'id' | 'bounds' | 'workArea'> {
    const bounds = { x: 0, y: 0, width: 1600, height: 900 }
    return { id: 1, bounds, workArea: bounds }
  }
}
export const screen = new Screen()
