// The shell calls chrome.windows and chrome.tabs here through DevTools; this line tells it that they are there.
console.info('plain-windows')
