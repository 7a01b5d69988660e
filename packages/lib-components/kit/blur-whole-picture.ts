/** Takes the place of the call's own effect on the workbench: it blurs the person too. */
export function blurWholePicture(canvas: HTMLCanvasElement) {
  const video = document.createElement('video')
  const context = canvas.getContext('2d')!
  context.filter = 'blur(6px)'
  let frame = 0

  const draw = () => {
    context.drawImage(video, 0, 0, canvas.width, canvas.height)
    frame = requestAnimationFrame(draw)
  }
  return {
    startEffect(stream: MediaStream) {
      video.srcObject = stream
      void video.play()
      draw()
    },
    stopEffect() {
      cancelAnimationFrame(frame)
      video.srcObject = null
    },
  }
}
