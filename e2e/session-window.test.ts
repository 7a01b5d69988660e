import { startTestServer } from '@orvelle/conference/testing/test-server.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Application } from './application.ts'
import { bundleForPage } from './fixtures/bundle-for-page.ts'
import type {} from './fixtures/conference/av-session.ts'
import type {} from './fixtures/conference/media-in-use.ts'

const sessionScript = await bundleForPage(`${import.meta.dirname}/fixtures/conference/av-session.ts`)
const mediaScript = await bundleForPage(`${import.meta.dirname}/fixtures/conference/media-in-use.ts`)
const patience = { timeout: 30_000 }

interface Member {
  background: Page
  window: Page
}

async function join(params: Partial<ConferenceOpenParams>): Promise<Member> {
  const screen = await startVirtualDisplay()
  onTestFinished(() => screen.stop())
  const args = ['--use-fake-device-for-media-stream=device-count=2']
  const application = await Application.start({ display: screen.display, args })
  await vi.waitUntil(
    () => application.output.includes('ready to receive commands name="background-renderer"'),
    patience,
  )
  const background = await application.page('background-renderer')
  await background.evaluate(sessionScript)
  await background.evaluate((params) => avSession.start(params), params as ConferenceOpenParams)
  const window = await application.page('gallery')
  await window.evaluate(mediaScript)
  return { background, window }
}

test('two session windows see and hear each other, and leave nothing on', async () => {
  const server = await startTestServer()
  onTestFinished(() => server.close())
  const paramsOf = (name: string, useNoiseReduction: boolean): Partial<ConferenceOpenParams> => {
    const place = server.place('kitchen', name, 'av')
    return {
      ...place,
      userIdentifier: name,
      displayName: name,
      orvellePresence: { deviceId: name, version: 'test', colorId: 1 },
      appId: 'orvelle',
      videoServerURL: place.url,
      jitsiToken: place.jwtToken,
      dataChannelProtocol: 'websocket',
      useNoiseReduction,
      useBackgroundBlurring: false,
    }
  }
  const [ann, bob] = await Promise.all([join(paramsOf('ann', true)), join(paramsOf('bob', false))])
  const loudness = ({ window }: Member) => window.evaluate(() => media.loudness())
  const frames = ({ window }: Member) => window.evaluate(() => media.framesPerSecond())
  const inUse = ({ window }: Member) => window.evaluate(() => media.inUse())
  await expect.poll(() => loudness(ann), patience).toBeGreaterThan(0.1)
  await expect.poll(() => loudness(bob), patience).toBeGreaterThan(0.1)

  await ann.window.getByLabel('Microphone').click()
  await expect.poll(() => loudness(bob), patience).toBeLessThan(0.01)
  await ann.window.getByLabel('Microphone').click()
  await expect.poll(() => loudness(bob), patience).toBeGreaterThan(0.1)
  await ann.background.evaluate(async () => {
    await avSession.gallery().changeMicrophone(await avSession.lastDevice('audioinput'))
  })
  await expect.poll(() => loudness(bob), patience).toBeGreaterThan(0.1)

  await ann.window.getByLabel('Camera').click()
  await expect.poll(() => frames(bob), patience).toBeGreaterThan(0)
  await ann.background.evaluate(() => avSession.gallery().updateUseBackgroundBlur(true))
  await ann.background.evaluate(async () => {
    await avSession.gallery().changeCamera(await avSession.lastDevice('videoinput'))
  })
  await expect.poll(() => frames(bob), patience).toBeGreaterThan(0)
  await expect.poll(() => inUse(ann), patience).toEqual(['Fake Audio Input 2', 'fake_device_1', 'graph at 16000 Hz'])

  await ann.background.evaluate(() => avSession.leave())
  await expect.poll(() => inUse(ann), patience).toEqual([])
  await expect.poll(() => bob.window.getByRole('listitem').count(), patience).toBe(1)

  await bob.window.getByLabel('Leave').click()
  await vi.waitUntil(() => bob.window.isClosed(), patience)
}, 180_000)
