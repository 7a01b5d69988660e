const longestFrameMs = 40

/** The next moment to draw. A minimised window has no display frames, but others still look at its camera. */
export function nextDisplayFrame(): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      resolve()
    }
    const frame = requestAnimationFrame(end)
    const timer = setTimeout(end, longestFrameMs)
  })
}
