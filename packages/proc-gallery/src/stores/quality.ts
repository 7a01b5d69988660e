import type { CallQualityDescriptor } from '@orvelle/lib-ipc/contracts/types/call-quality.ts'
import { defineStore } from 'pinia'
import { voice } from '../clients.ts'

export const useQuality = defineStore('quality', {
  state: () => ({
    callQualityDescriptor: null as CallQualityDescriptor | null,
    /** Whether others are in the call, but nothing gets through. */
    isSilent: false,
  }),

  getters: {
    isCallQualityBad: ({ callQualityDescriptor }) => callQualityDescriptor?.overall.level === 'bad',
  },

  actions: {
    onCallQualityChanged(descriptor: CallQualityDescriptor) {
      this.callQualityDescriptor = descriptor
    },

    /** For the inspector. */
    breakJvbDataChannel: () => voice().messages.breakJvbDataChannel(),
  },
})
