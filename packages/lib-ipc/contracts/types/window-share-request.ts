/** Native window ids. */
export interface WindowShareRequest {
  sharedWindows: number[]
  /** Captured along with a shared window, such as its menus. */
  implicitlyCapturedWindows: number[]
  pairshellWindows: number[]
}
