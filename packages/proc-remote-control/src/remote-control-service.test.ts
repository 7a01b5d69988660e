import type { NativeInput } from '@orvelle/lib-ipc/contracts/native-input.ts'
import { expect, test, vi } from 'vitest'
import { remoteControlService } from './remote-control-service.ts'

function setUp() {
  const input = {
    reset: vi.fn(),
    releaseKey: vi.fn(),
    pressKey: vi.fn(async () => true),
    offerPaste: vi.fn(),
    pressPaste: vi.fn(async () => true),
    pressCopy: vi.fn(async () => true),
  } satisfies Partial<NativeInput>
  return { input, service: remoteControlService(input as typeof input & NativeInput) }
}

test('the input is reset by the stop of the last open start, and a leave forgets open starts', async () => {
  const { input, service } = setUp()
  const resetsAfter: number[] = []
  for (const step of ['start', 'start', 'stop', 'stop', 'start', 'leave', 'start', 'stop']) {
    if (step === 'start') await service.sharingStarted('Normal')
    else await (step === 'stop' ? service.sharingStopped() : service.leaveOrvelle())
    resetsAfter.push(input.reset.mock.calls.length)
  }
  expect(resetsAfter).toEqual([0, 0, 0, 1, 1, 2, 2, 3])
})

test('pastes that are under way when control ends press no keys; a later one does', async () => {
  const { input, service } = setUp()
  const dropped = Promise.allSettled(['running', 'waiting'].map((text) => service.pasteTextToWid('bob', 5, text)))
  await service.cleanup()
  await dropped
  await service.pasteTextToWid('bob', 5, 'later')

  expect(input.offerPaste.mock.calls).toEqual([['running'], ['later']])
  expect(input.pressPaste.mock.calls).toEqual([['bob', { window: 5, key: 'v', modifiers: ['Control'] }, 'later']])
})

test('a copy is pressed with the Shift of the member who asks for it', async () => {
  const { input, service } = setUp()
  await service.sendKeystrokeToWid('bob', 5, 2, 'Shift', 'ShiftLeft', true, false)
  await service.copyToClipboard('bob', 5, false)
  await service.copyToClipboard('ann', 5, false)
  await service.sendKeystrokeToWid('bob', 5, 0, 'Shift', 'ShiftLeft', false, false)
  await service.copyToClipboard('bob', 5, false)
  const copy = (member: string, ...modifiers: string[]) => [member, { window: 5, key: 'c', modifiers }]
  const copies = [copy('bob', 'Control', 'Shift'), copy('ann', 'Control'), copy('bob', 'Control')]
  expect(input.pressCopy.mock.calls).toEqual(copies)
})
