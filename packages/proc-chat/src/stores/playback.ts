import { defineStore } from 'pinia'

/** Names the one voice note that is playing, in the list or in the composer. */
export const usePlayback = defineStore('playback', {
  state: () => ({ playing: undefined as symbol | undefined }),
})
