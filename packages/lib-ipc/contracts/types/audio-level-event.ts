export interface AudioLevelEvent {
  avJid: string
  /** 0 to 1, with one decimal. */
  audioLevel: number
}
