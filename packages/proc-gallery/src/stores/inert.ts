import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { defineStore } from 'pinia'

/** The members of the "gallery" contract that have no effect. */
export const useInert = defineStore('inert', {
  state: () => ({ context: null, usersWhoRecentlyShared: [] as SessionUser[] }),

  actions: {
    maybeGetOutOfTheWay() {},

    /** The page has set itself up before it can be called. */
    setup() {},
  },
})
