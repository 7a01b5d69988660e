import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { DEV_OIDC_PROVIDER_ID, OIDC_PROVIDER_ID } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { getFirebaseEnv } from '@orvelle/lib-ipc/preferences/firebase-environment.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { ownCloudAddress } from '@orvelle/lib-ipc/settings/own-cloud-address.ts'
import { noop } from 'es-toolkit'
import { defineStore } from 'pinia'
import { auth, frontend, logger, ownWindow, showErrorBox } from '../clients.ts'
import { useNavigation } from './navigation.ts'
import { useStartUp } from './start-up.ts'

const verificationPauseMs = 120_000

/** The ways to sign in that begin in the Main Menu. */
export const useSignIn = defineStore('sign-in', {
  state: () => ({
    /** A verification mail is on its way or went out a short while ago. */
    sendingVerification: false,
  }),
  actions: {
    async signInWithGoogle() {
      logger.info('Signing in with Google')
      await signInWithBrowser('google.com', loginPage('/google/v2/index.html'))
    },

    async signInWithTolvane() {
      logger.info('Signing in with Tolvane')
      const providerId = getFirebaseEnv() === 'dev' ? DEV_OIDC_PROVIDER_ID : OIDC_PROVIDER_ID
      await signInWithBrowser(providerId, loginPage('/tolvane/v2/index.html'))
    },

    async signInWithCustomLogin({
      name,
      loginURL,
      prefillEmail,
    }: Record<'name' | 'loginURL' | 'prefillEmail', string>) {
      logger.info('Signing in with custom login method', { name, loginURL })
      await signInWithBrowser(name, loginURL, prefillEmail)
    },

    async signInWithEmail() {
      await frontend().openEmailSignInDialog()
    },

    async cancelWaitingForLoginToken() {
      await auth().cancelWaitingForLoginToken()
    },

    async requestNewVerification() {
      if (this.sendingVerification) return
      this.sendingVerification = true
      if (await auth().sendEmailVerification()) setTimeout(() => this.$reset(), verificationPauseMs)
      else this.$reset()
    },
  },
})

function loginPage(path: string): string {
  const { settings } = installation()
  const host = getFirebaseEnv() === 'dev' ? settings.devLoginPagesHost : settings.loginPagesHost
  return `${host ? `https://${host}` : (ownCloudAddress(settings) ?? '')}${path}`
}

/** After a failure the start finds nobody signed in and leads back to the "Login" view. */
async function signInWithBrowser(providerId: string, page: string, userName?: string): Promise<void> {
  logger.info(`[settings] Signing in with auth provider ${providerId}`)
  const navigation = useNavigation()
  void navigation.changeView('WaitingForLoginToken')
  let profile: UserProfile | undefined
  try {
    profile = await auth().signInWithExternalAuthProvider(providerId, page, userName)
    // The sign-in by e-mail may still be open.
    await logger.errorIfFails('Failed to close the dialogs', frontend().closeDialogs())
  } catch (error) {
    const text = String(error).replace(/^Error: */, '')
    // On a slow network, a start would keep the user waiting.
    if (text.startsWith('Canceled sign in')) return navigation.gotoUserView()
    showErrorBox(`Error signing in with ${providerId}`, text)
  }
  await ownWindow.showInactive()
  // The start reports its own failure.
  useStartUp().start(profile).catch(noop)
}
