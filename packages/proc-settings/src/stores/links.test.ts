// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { auth, cloud, desktop, frontend, logger } from '../clients.ts'
import { makeRoom } from '../testing/records.ts'
import { signInAnn } from '../testing/signed-in.ts'
import { useAccount } from './account.ts'
import { useLinks } from './links.ts'
import { usePreferences } from './preferences.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ settings: { joinHost: 'join.example' } }),
}))
beforeEach(signInAnn)

const invite = 'orvelle://invite/Kitchen/id'

test.each([{ startupInProgress: true }, { userProfile: null }, { isEmailVerified: false }])(
  'with %j an invite waits, also through a replay, and a sign-in link does not',
  async (state) => {
    useAccount().$patch(state)
    for (const url of [invite, 'orvelle://invite/broken', 'orvelle://auth/secret', 'ov://auth/secret']) {
      await useLinks().handleAppURL({ url })
    }
    useLinks().dealWithPendingAppURLs()
    expect(usePreferences().localAppSettings.pendingAppURLs).toEqual([invite])
    expect(auth().authCredentialsReceived).toHaveBeenCalledWith('secret')
    expect(JSON.stringify([logger.info, logger.warn].map((log) => vi.mocked(log).mock.calls))).not.toContain('secret')
  },
)

test('an invite that the user turns down during a session changes nothing', async () => {
  vi.mocked(frontend().isSessionInProgress).mockResolvedValue(true)
  vi.mocked(desktop.showMessageBox).mockResolvedValue({ response: 1, checkboxChecked: false })
  await useLinks().handleAppURL({ url: invite })
  expect(cloud().applyOrvelleInvite).not.toHaveBeenCalled()
})

test('copying fails when no link could be made', async () => {
  useAccount().userProfile = null
  await expect(useLinks().generateAndCopyInviteLink(makeRoom('kitchen'))).rejects.toThrow('Not copied to clipboard')
})
