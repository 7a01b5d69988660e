// The engine ends this page after a rest, and then no further window could be made; an open message port keeps it.
chrome.runtime.onConnect.addListener(() => {})
const frame = document.createElement('iframe')
frame.src = 'blank.html'
frame.onload = () => (frame.port = frame.contentWindow.chrome.runtime.connect())
document.body.append(frame)

// The shell calls chrome.app.window here through DevTools; this line tells it that it is there.
console.info('transparent-windows')
