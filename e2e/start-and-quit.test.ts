import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, readFile, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { findFreePort } from '@orvelle/services-common/find-free-port.ts'
import { startVirtualDisplay, type VirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { Application } from './application.ts'
import { bundleForPage } from './fixtures/bundle-for-page.ts'
import { inputOn } from './fixtures/input.ts'
import { Person } from './fixtures/services/person.ts'
import { expectErrors } from './logged-errors.ts'

let screen: VirtualDisplay
beforeAll(async () => (screen = await startVirtualDisplay()))
afterAll(() => screen.stop())
// Most of these starts have no cloud.
beforeEach(() => expectErrors('Failed to fetch', 'Unable to initialize remote config'))

const isStarted = 'Window is ready to receive commands name="background-renderer"'

async function startApplication(args: string[] = [], folder?: string): Promise<Application> {
  return Application.start({ ...screen, args, folder })
}

/** Quits as a user does, with the Main Menu's close button. */
async function quit(application: Application): Promise<void> {
  await (await application.page('settings')).getByRole('button', { name: 'Close' }).click()
}

test('a start brings up the Main Menu; its close control ends everything with exit code 0', async () => {
  const application = await startApplication()
  await application.logged(isStarted)
  expect(application.processes()).not.toEqual([])
  await quit(application)
  expect(await application.ended).toBe(0)
  expect(application.processes()).toEqual([])
})

test('a start prints where the logs and the mails are, each new mail, and failures', async () => {
  const application = await Application.start({ ...screen, cloudPort: await findFreePort(), isQuiet: true })
  await application.logged(isStarted)
  await application.printed('Local cloud ready')
  const mainMenu = await application.page('settings')
  await mainMenu.evaluate(await bundleForPage(`${import.meta.dirname}/fixtures/services/services.ts`))
  await mainMenu.evaluate(() => services.auth.signUpWithEmail('ann@example.com', 'Ann has a secret', 'Ann'))
  await application.printed('A new mail')
  expectErrors('It broke')
  await mainMenu.evaluate(() => console.error('It broke'))
  await application.printed('It broke')
  expect(
    application.output
      .replace(/^Building .*\n/gm, '')
      .trimEnd()
      .split('\n'),
  ).toEqual([
    `The logs are in ${application.folder}/Orvelle/logs`,
    expect.stringMatching(/^Local cloud ready .*outbox/),
    expect.stringMatching(/^A new mail is in the outbox/),
    expect.stringMatching(/\[error\] It broke$/),
  ])
})

test('with the default settings a start asks for no outside address', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'orvelle-net-log-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const netLog = path.join(folder, 'net-log.json')
  const application = await Application.start({
    ...screen,
    cloudPort: await findFreePort(),
    args: [`--log-net-log=${netLog}`],
  })
  await application.logged(isStarted)
  await application.logged('nextStage="sign_in"', 1, 'renderer.log')
  await quit(application)
  await application.ended
  const addresses = (await readFile(netLog, 'utf8')).matchAll(/"url":"(?:http|ws)s?:\/\/([^/:"]+)/g)
  const hosts = new Set([...addresses].map(([, host]) => host!))
  expect(hosts).toContain('orvelle.localhost')
  expect([...hosts].filter((host) => !/\.localhost$|^127\.0\.0\.1$/.test(host))).toEqual([])
})

test('when the main process is killed, nothing of the browser is left', async () => {
  const application = await startApplication()
  await application.logged(isStarted)
  await application.kill()
  await expect.poll(() => application.processes()).toEqual([])
})

test('a second instance passes its link to the first, even before that one is ready, and exits', async () => {
  const first = await startApplication()
  await first.logged('Creating native service') // It holds the lock by now, but is far from ready.
  for (const link of ['orvelle://invite/host/room/early', 'orvelle://auth/secret-token']) {
    const second = await startApplication([link], first.folder)
    expect(await second.ended).toBe(0)
    await first.logged(isStarted)
  }
  // Nobody is signed in, so the Main Menu keeps the invitation for later.
  const person = await Person.at(first)
  const pendingLinks = async () => (await person.do(() => services.mainMenu.getLocalAppSettings())).pendingAppURLs
  await expect.poll(pendingLinks).toEqual(['orvelle://invite/host/room/early'])
  await first.logged('customUrl="orvelle://auth"')
  expect(await first.log()).not.toContain('secret-token')
})

test('the remote-control process is restarted each time it dies', async () => {
  // A busy browser reports the end of the loading only after the page is ready, and so after the next crash.
  expectErrors('RENDERER_CRASHED', 'Failed to start the remote control process')
  const application = await startApplication()
  await application.logged(isStarted)
  for (let crashes = 1; crashes <= 5; crashes++) {
    await application.crash('remote-control')
    await application.logged('Window is ready to receive commands name="remote-control-process"', crashes + 1)
  }
  await quit(application)
  expect(await application.ended).toBe(0)
})

/** The process id of the instance that has taken over from one that ended. */
async function successorOf(application: Application): Promise<number> {
  const find = () => application.processes().find((line) => line.includes('scripts/start.ts'))
  await expect.poll(find).toBeDefined()
  return Number.parseInt(find()!, 10)
}

test.each(['background process', 'browser'])(
  'a lost %s ends everything at once, and the application starts again when the user has read why',
  async (lost) => {
    expectErrors('RENDERER_CRASHED', 'has ended, and the application with it', 'Orvelle has stopped working')
    const application = await startApplication()
    await application.logged(isStarted)
    if (lost === 'browser') {
      const browser = application.processes().find((line) => line.includes('--remote-debugging-pipe'))!
      process.kill(Number.parseInt(browser, 10), 'SIGKILL')
    } else {
      application.crash('background-renderer').catch(() => {}) // The browser ends before it has told of the crash.
    }
    expect(await application.ended).toBe(1)
    const successor = await successorOf(application)
    await inputOn(screen.display).dismiss('Orvelle has stopped working')
    await expect.poll(async () => (await application.log()).split(isStarted).length).toBe(3)
    process.kill(successor, 'SIGTERM')
    await expect.poll(() => application.processes()).toEqual([])
  },
)

test('a Main Menu that crashes opens anew, also during the start', async () => {
  expectErrors('RENDERER_CRASHED', 'Failed to start the Main Menu')
  const application = await startApplication()
  const opening = 'New window created name="settings"'
  await application.logged(opening)
  await application.crash('settings')
  await application.logged(isStarted)
  await application.logged(opening, 2)
  const shown = () =>
    inputOn(screen.display)
      .xdotool('search', '--onlyvisible', '--name', '^Orvelle$')
      .catch(() => '')
  await expect.poll(shown).not.toBe('')
  const crashed = await shown()
  await application.crash('settings')
  await expect.poll(async () => ['', crashed].includes(await shown())).toBe(false)
  expect(await application.log()).not.toMatch(/failed to start/i)
})

test('a hung background process blocks only the first quit request, and a start meanwhile relaunches', async () => {
  expectErrors('Main renderer is unresponsive', 'Failed to ask for the active Orvelle')
  const application = await startApplication()
  await application.logged(isStarted)
  const background = await application.page('background-renderer')
  background.evaluate('for (;;);').catch(() => {}) // It never resolves.
  await quit(application)
  await application.logged('Closing without knowing', 1, 'renderer.log')
  const next = await startApplication([], application.folder)
  expect(await next.ended).toBe(0)
  await quit(application)
  expect(await application.ended).toBe(0)

  process.kill(await successorOf(application), 'SIGTERM')
  await expect.poll(() => application.processes()).toEqual([])
})

test.each(['remote-control-process', 'background-renderer', 'settings'])(
  'a quit while the window "%s" opens ends the start without an error',
  async (name) => {
    expectErrors('Failed to start the background renderer') // The quit closes the window that it is loading.
    const application = await startApplication()
    await application.logged(`New window created name="${name}"`)
    await application.kill('SIGTERM')
    expect(await application.ended).toBe(0)
    expect(application.processes()).toEqual([])
    expect(await application.log()).not.toMatch(/failed to start/i)
  },
)

test('the start fails if the background process fails', async () => {
  expectErrors('RENDERER_CRASHED', 'failed to start')
  const application = await startApplication()
  await application.page('remote-control') // Once connected, the test is faster than the rest of the start.
  await application.logged('New window created name="background-renderer"')
  await application.crash('background-renderer')
  await application.logged('Orvelle failed to start')
})

test('displays that come, go and change during use are followed', async () => {
  const application = await startApplication()
  await application.logged(isStarted)
  const monitors = (...words: string[]) => spawnSync('xrandr', ['-d', screen.display, ...words])
  const mainMenu = await application.page('settings')
  const centre = () => mainMenu.evaluate(() => screenX + outerWidth / 2)
  await expect.poll(centre).toBe(800)
  monitors('--setmonitor', 'left', '800/200x900/225+0+0', 'screen')
  await expect.poll(centre).toBe(400)
  monitors('--setmonitor', 'right', '800/200x900/225+800+0', 'none')
  await application.logged('Display added')
  monitors('--delmonitor', 'right')
  monitors('--delmonitor', 'left')
  await expect.poll(centre).toBe(800)
  await quit(application)
  expect(await application.ended).toBe(0)
})

test.each([
  ['nothing can be written to', '/proc/nothing', 'data', ''],
  ['is on a full disk', '/dev/full', 'data/space', ', because the disk is full'],
])('a user data folder that %s is named in a box', async (_what, target, link, reason) => {
  expectErrors('failed to start')
  const folder = await mkdtemp(path.join(tmpdir(), 'orvelle-unwritable-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await mkdir(path.dirname(path.join(folder, link)), { recursive: true })
  await symlink(target, path.join(folder, link))
  const application = await startApplication([], folder)
  await inputOn(screen.display).dismiss('Error')
  expect(await application.ended).toBe(1)
  expect(application.output).toContain(`Orvelle can't write to ${folder}/data${reason}.`)
})

test('with invalid settings the application shows an error and exits once it is dismissed', async () => {
  expectErrors('failed to start')
  const application = await Application.start({ ...screen, env: { ORVELLE_CLOUD_PORT: 'none' } })
  await inputOn(screen.display).dismiss('Error')
  await application.logged('The app will exit')
  expect(await application.ended).toBe(1)
})

test('when Chromium fails, the desktop shows the error', async () => {
  expectErrors('failed to start', "The error box can't be shown", "The desktop can't show the error either")
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'])
  onTestFinished(() => void bus.kill())
  const env = { DBUS_SESSION_BUS_ADDRESS: String((await once(bus.stdout, 'data'))[0]).trim() }
  const monitor = spawn('dbus-monitor', ["member='Notify'"], { env: { ...process.env, ...env } })
  onTestFinished(() => void monitor.kill())
  let notifications = ''
  monitor.stdout.on('data', (text) => (notifications += text))
  await once(monitor.stdout, 'data') // It tells of its own connection.

  const application = await Application.start({ ...screen, env: { ...env, ORVELLE_CHROMIUM: '/bin/false' } })
  expect(await application.ended).toBe(1)
  await expect.poll(() => notifications).toContain('The application has failed to start. Chromium (/bin/false) ended')
})
