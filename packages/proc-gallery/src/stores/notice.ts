import { Scope } from '@orvelle/lib-base/scope.ts'
import { defineStore } from 'pinia'
import { markRaw } from 'vue'
import { useStay } from './stay.ts'

const shownMs = 5000

/** A short text over the window that goes by itself. A newer one takes its place. */
export const useNotice = defineStore('notice', {
  state: () => ({
    text: '',
    isShown: false,
    /** Ends with the notice's time. */
    showing: markRaw(new Scope()),
  }),

  actions: {
    show(text: string) {
      this.showing.end()
      this.showing = markRaw(useStay().scope.child())
      this.text = text
      this.isShown = true
      this.showing.after(shownMs, () => (this.isShown = false))
    },
  },
})
