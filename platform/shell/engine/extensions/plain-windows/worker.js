// The shell calls chrome.windows and chrome.tabs here through DevTools. This line signals that they are ready.
console.info('plain-windows')
