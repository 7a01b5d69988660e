export interface TerminalSize {
  width: number
  height: number
  cols: number
  rows: number
}
