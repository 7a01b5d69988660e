import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { LocalAppSettings } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { defineStore } from 'pinia'
import { toRaw } from 'vue'
import { mainMenu } from '../clients.ts'

/** What the join request brought: the room, the user's profile and a copy of the installation's settings. */
export const useRoom = defineStore('room', {
  state: () => ({
    orvelle: null as OrvelleRecord | null,
    localUserProfile: null as UserProfile | null,
    localAppSettings: null as LocalAppSettings | null,
    hasIncrementedUserSessions: false,
  }),

  getters: {
    channelName: ({ orvelle }) => orvelle?.name ?? 'loading...',
  },

  actions: {
    getActiveOrvelle() {
      return toRaw(this.orvelle)
    },

    /** Changes this window's copy at once, and has the Main Menu store the change. */
    async saveSettings(changes: Partial<LocalAppSettings>) {
      if (this.localAppSettings) Object.assign(this.localAppSettings, changes)
      await mainMenu().updateLocalAppSettings(changes)
    },

    async maybeIncrementNumberOfUserSessions() {
      if (this.hasIncrementedUserSessions) return
      this.hasIncrementedUserSessions = true
      await mainMenu().incrementUserSessions()
    },

    async copyInviteLink() {
      if (!this.orvelle) throw new Error('Failed to obtain active Orvelle for an invite link')
      await mainMenu().generateAndCopyInviteLink(toRaw(this.orvelle))
    },
  },
})
