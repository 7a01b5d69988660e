// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { updater } from '../clients.ts'
import { signInAnn } from '../testing/signed-in.ts'
import { useNavigation } from './navigation.ts'
import { useWhatsNew } from './whats-new.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(signInAnn)

test.each([[null], [{ version: '8.12.0', md: 'Faster' }]])(
  'release notes (%j) that come late leave the sheet that the user has opened meanwhile',
  async (notes) => {
    const answer = Promise.withResolvers<typeof notes>()
    vi.mocked(updater.fetchWhatsNew).mockReturnValue(answer.promise)
    const navigation = useNavigation()
    navigation.currentView = 'OrvelleList'
    const showing = useWhatsNew().maybeGotoWhatsNewView({ version: '8.12.0' })
    navigation.activeSheet = 'create-orvelle'
    answer.resolve(notes)
    await showing
    expect([navigation.currentView, navigation.activeSheet]).toEqual(['OrvelleList', 'create-orvelle'])
  },
)

test('the notes on the screen stay when those of the next version are fetched', async () => {
  vi.mocked(updater.fetchWhatsNew).mockImplementation(async (version) => ({ version, md: `News of ${version}` }))
  const whatsNew = useWhatsNew()
  await whatsNew.maybeGotoWhatsNewView({ version: '8.12.0' })
  await whatsNew.fetchWhatsNew('8.13.0')
  expect(whatsNew.whatsNew[whatsNew.whatsNewVersion]).toBe('News of 8.12.0')
})
