import type { Send, ShellEvents, ShellRequests } from '@orvelle/lib-ipc/contracts/terminal-channels.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Shell } from '@orvelle/pty/shell.ts'
import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import type { WindowStep } from '../windows/kinds/window-steps.ts'

const logger = rootLogger.namespace('pairshell')
const hostWindows = new Set<BrowserWindow>()

/** A window that is being closed is hidden at once, and its shell ends soon. */
export const isTerminalOpen = () => [...hostWindows].some((window) => window.isVisible())

/** Lets the page of a host's terminal window run one shell, which ends with the page. */
export const serveShell: WindowStep = async ({ handle, window, options }) => {
  if (!options.runsShell) return
  // Most runs of the application need neither the native module nor the emulator.
  const pty = await import('@orvelle/pty/shell.ts')
  hostWindows.add(window)
  const { webContents } = window
  let shell: Shell | undefined

  const send: Send<ShellEvents> = (name, ...payload) => {
    if (handle.isAlive) webContents.send(name, ...payload)
  }
  function serve<Name extends keyof ShellRequests>(name: Name, handler: (request: ShellRequests[Name]) => void): void {
    webContents.ipc.on(name, (_event, request) => {
      try {
        handler(request as ShellRequests[Name])
      } catch (error) {
        logger.report('The shell has failed', error, { request: name })
        if (!shell) send('shell-exit')
      }
    })
  }

  serve('shell-spawn', (grid) => {
    if (shell) return
    shell = new pty.Shell(grid, {
      onOutput: (text) => send('shell-output', text),
      onExit: () => send('shell-exit'),
      onScreenError: (error) => logger.report("The mirror of a shell's screen has failed", error),
    })
    logger.debug('The shell has started', { program: shell.program, ...grid })
  })
  serve('shell-write', (text) => shell?.write(text))
  serve('shell-acknowledge', () => shell?.acknowledge())
  serve('shell-take-snapshot', (request) => {
    if (!shell) return
    shell.resize(request.size)
    shell.takeSnapshot((data) => send('shell-snapshot', { ...request, data }))
  })
  void handle.whenClosed().then(() => {
    hostWindows.delete(window)
    shell?.hangUp()
  })
}
