// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { signInAnn } from '../testing/signed-in.ts'
import { useAccount } from './account.ts'
import { useNavigation } from './navigation.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(signInAnn)

test.each([
  ['EditChannel', 'OrvelleList'],
  ['WhatsNew', 'OrvelleList'],
  ['EmailNotVerified', 'EmailNotVerified'],
] as const)('a sheet that is asked for in the view %s appears in %s', async (view, expected) => {
  const navigation = useNavigation()
  navigation.currentView = view
  await navigation.showSheet('create-orvelle')
  expect([navigation.currentView, navigation.activeSheet]).toEqual([expected, 'create-orvelle'])
})

test('a session that ends after the sign-out leaves the sign-in on the screen', async () => {
  const navigation = useNavigation()
  useAccount().userProfile = null
  await navigation.gotoLogin()
  await navigation.gotoUserView()
  expect(navigation.currentView).toBe('Login')
})
