// @vitest-environment jsdom
import { setLastLogSubmissionTime } from '@orvelle/lib-ipc/preferences/last-log-submission.ts'
import { mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import UserFeedbackDialog from './UserFeedbackDialog.vue'

const services = vi.hoisted(() => ({
  sendFeedback: vi.fn(async () => {}),
  submitLogToTolvane: vi.fn(async () => {}),
  hideFeedbackBanner: vi.fn(),
  closeDialog: vi.fn(),
}))
vi.mock('@orvelle/lib-ipc/contracts/session-api.ts', () => ({ sessionApiClient: () => services }))
vi.mock('@orvelle/lib-ipc/contracts/settings.ts', () => ({ settingsClient: () => services }))
vi.mock('@orvelle/lib-ipc/contracts/frontend-controller.ts', () => ({ frontendControllerClient: () => services }))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ settings: { logIntakeSite: 'a.example', logIntakeToken: intake.token } }),
}))

const intake = vi.hoisted(() => ({ token: '' }))

beforeEach(() => {
  intake.token = 'pub'
  vi.useFakeTimers()
  vi.clearAllMocks()
  localStorage.clear()
})

function openDialog() {
  const dialog = mount(UserFeedbackDialog, { global: { stubs: ['Titlebar'] } })
  return {
    dialog,
    rate: (stars: number) => dialog.get(`[aria-label="${stars} stars"]`).trigger('click'),
    submit: () => dialog.get('.primary').trigger('click'),
    hints: () => ['.shaking', '.comment.error'].filter((hint) => dialog.find(hint).exists()),
  }
}

test('missing input is pointed out and nothing is sent', async () => {
  const { dialog, rate, submit, hints } = openDialog()
  await submit()
  expect(hints()).toEqual(['.shaking'])
  await vi.advanceTimersByTimeAsync(500)
  await rate(2)
  expect(hints()).toEqual([])

  await submit()
  expect(hints()).toEqual(['.comment.error'])
  await dialog.get('textarea').setValue(' ')
  expect(hints()).toEqual([])
  expect(services.sendFeedback).not.toHaveBeenCalled()
})

test('an answer goes out once and without markup, then the dialog closes', async () => {
  const { dialog, rate, submit } = openDialog()
  await rate(3)
  await dialog.get('select').setValue('Other')
  await dialog.get('.custom-use-case input').setValue('<b>Review</b>')
  await dialog.get('textarea').setValue('Echo<script>x</script>')
  await submit()
  await submit()
  expect(services.sendFeedback.mock.calls).toEqual([[3, 'Review', 'Echo']])
  expect(services.submitLogToTolvane).toHaveBeenCalledOnce()
  expect(services.closeDialog).not.toHaveBeenCalled()

  await vi.advanceTimersByTimeAsync(100)
  expect(services.hideFeedbackBanner).toHaveBeenCalledOnce()
  expect(services.closeDialog).toHaveBeenCalledOnce()
})

test.each([
  { ratings: [2], lastUploadAgoMs: 120_000, uploads: 1 },
  { ratings: [2], lastUploadAgoMs: 119_999, uploads: 0 },
  { ratings: [2], lastUploadAgoMs: -5000, uploads: 0 },
  { ratings: [2, 5], lastUploadAgoMs: 120_000, uploads: 0 },
  { ratings: [2], lastUploadAgoMs: 120_000, uploads: 0, token: '' },
])('$ratings stars, $lastUploadAgoMs ms after the last upload: $uploads uploads', async (example) => {
  intake.token = example.token ?? 'pub'
  setLastLogSubmissionTime(Date.now() - example.lastUploadAgoMs)
  const { dialog, rate, submit } = openDialog()
  for (const stars of example.ratings) await rate(stars)
  await dialog.get('textarea').setValue('Echo')
  await submit()
  expect(services.submitLogToTolvane).toHaveBeenCalledTimes(example.uploads)
})
