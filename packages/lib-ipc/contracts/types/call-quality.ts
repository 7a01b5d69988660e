export type CallQualityLevel = 'excellent' | 'good' | 'bad' | 'unavailable'

interface Part {
  level: CallQualityLevel
  reasons: string[]
}

interface Transfer {
  total: number
  download: number
  upload: number
}

interface OfBoth<Stats> {
  av: Stats
  capturer: Stats
}

export interface CallQualityDescriptor {
  overall: {
    level: CallQualityLevel
    /** 0 to 100. */
    score: number
    isBridged: boolean
  }
  network: {
    quality: { descriptor: Part; stats: OfBoth<{ jitsiQuality: number; packetLoss: Transfer }> }
    speed: { descriptor: Part; stats: OfBoth<{ rtt?: number; bandwidth: Transfer }> }
  }
  performance: {
    descriptor: Part
    stats: {
      /** How long reading the window list takes, in milliseconds. */
      getWindowVisibleData?: { avg15secs: number; avg1min: number; avg5min: number; n: number; avgRate: number }
    }
  }
}
