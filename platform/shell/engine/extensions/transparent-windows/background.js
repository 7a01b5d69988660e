// Chromium starts this page for the message with which the shell wakes the extension.
chrome.runtime.onMessageExternal.addListener((_message, _sender, answer) => answer(true))

// Chromium suspends an idle background page, after which no window could be created. An open port keeps it alive.
chrome.runtime.onConnect.addListener(() => {})
const frame = document.createElement('iframe')
frame.src = 'blank.html'
frame.onload = () => (frame.port = frame.contentWindow.chrome.runtime.connect())
document.body.append(frame)

// The shell calls chrome.app.window here through DevTools. This line signals that it is ready.
console.info('transparent-windows')
