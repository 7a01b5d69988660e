import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { holdAnswer, resetServices, services } from '../testing/fake-clients.ts'
import { ProfilePhoto } from './profile-photo.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(resetServices)

test.each([
  ['a second save', (photo: ProfilePhoto) => photo.upload('second'), { photo: 'new', customPhoto: true }],
  ['a cancel', (photo: ProfilePhoto) => photo.cancelUpload(), { photo: 'old' }],
  ['a removal', (photo: ProfilePhoto) => photo.remove(), { photo: null, customPhoto: false }],
])('%s during an upload', async (_name, interrupt, outcome) => {
  const profile = { photo: 'old' } as UserProfile
  const photo = new ProfilePhoto(profile)
  const answer = holdAnswer('uplodUserImage')
  const upload = photo.upload('first')
  await interrupt(photo)
  answer.resolve('new')
  await upload
  expect(profile).toEqual(outcome)
  expect(services.uplodUserImage).toHaveBeenCalledOnce()
})

test('a failed upload can be repeated', async () => {
  const photo = new ProfilePhoto({} as UserProfile)
  services.uplodUserImage.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce('new')
  await expect(photo.upload('picture')).rejects.toThrow('offline')
  expect(await photo.upload('picture')).toBe(true)
})
