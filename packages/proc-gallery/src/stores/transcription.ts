import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import { defineStore } from 'pinia'
import { frontend, voice } from '../clients.ts'
import { logger } from '../logger.ts'

/** Whether the meeting is transcribed. Only the conference's report changes that, never a request. */
export const useTranscription = defineStore('transcription', {
  state: () => ({
    transcriptionAvailable: false,
    transcriptionEnabled: false,
    /** The session has announced that transcription starts by itself, and that start is still to come. */
    isAutoStartPending: false,
  }),

  actions: {
    async enableTranscription() {
      if (!this.transcriptionEnabled) await voice().transcription.enableTranscription()
    },

    async disableTranscription() {
      if (this.transcriptionEnabled) await voice().transcription.disableTranscription()
    },

    onTranscriptionStatusChanged(isEnabled: boolean) {
      const hasStarted = isEnabled && !this.transcriptionEnabled
      this.transcriptionEnabled = isEnabled
      if (!hasStarted) return
      const startedBy = this.isAutoStartPending ? 'auto' : 'user'
      this.isAutoStartPending = false
      const skipsAutoNotice = localStorage.getItem(LocalStorageKey.TOLVANE_SUMMARY_AUTO_START_DO_NOT_REMIND) === 'true'
      if (startedBy === 'auto' && skipsAutoNotice) return
      logger.warnIfFails('Failed to open the transcription notice', () =>
        frontend().openTranscriptionStartedDialog(startedBy),
      )
    },
  },
})
