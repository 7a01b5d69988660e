import { execFileSync } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { startVirtualDisplay } from './virtual-display.ts'

test("a virtual display is open to this user's programs only", async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const connect = (env: NodeJS.ProcessEnv) =>
    execFileSync('xprop', ['-root', '-display', display], { env: { ...process.env, ...env }, stdio: 'pipe' })
  expect(String(connect({}))).toContain('_NET_SUPPORTED')
  expect(() => connect({ XAUTHORITY: '/dev/null' })).toThrow('Authorization required')
})
