const longestFrameMs = 40

/**
 * Resolves at the next animation frame, or after a timeout: a minimised window gets no animation frames, but its camera
 * must keep sending.
 */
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
