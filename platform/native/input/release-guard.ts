import { spawn } from 'node:child_process'
import { Socket } from 'node:net'
import { ask, XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { logNative } from '../native-log.ts'
import { buttonRelease, fakeEvent, keyRelease } from './fake-event.ts'

/**
 * X11 keeps injected keys and buttons down when the program that pressed them is killed. A shell waits for the end of
 * a pipe from this process, and then runs this file to release them. Returns a function that ends the shell.
 */
export function startReleaseGuard(display = process.env.DISPLAY): () => void {
  const guard = spawn('/bin/sh', ['-c', 'read -r _; exec "$@"', 'sh', process.execPath, import.meta.filename], {
    env: { DISPLAY: display, XAUTHORITY: process.env.XAUTHORITY, HOME: process.env.HOME },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  guard.on('error', ({ message }) =>
    logNative('WARN', 'input', `Failed to start the guard for injected keys: ${message}`),
  )
  guard.unref()
  if (guard.stdin instanceof Socket) guard.stdin.unref()
  return () => void guard.kill()
}

if (import.meta.main) {
  const x = await XDisplay.open()
  const { client } = x
  const modifierCodes = await ask<number[][]>((answer) => client.GetModifierMapping(answer))
  for (const code of modifierCodes.flat()) if (code) fakeEvent(x, keyRelease, code)
  for (const button of [1, 2, 3]) fakeEvent(x, buttonRelease, button)
  await ask((answer) => client.GetInputFocus(answer))
  client.terminate()
}
