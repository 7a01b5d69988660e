// The shell calls chrome.app.window here through DevTools; this line tells it that it is there.
console.info('transparent-windows')
