import { defineStore } from 'pinia'
import { toRaw } from 'vue'
import { frontend, inspector } from '../clients.ts'
import { logger } from '../logger.ts'
import { useRoom } from './room.ts'
import { useView } from './view.ts'

/** The other windows that this one opens. */
export const useDialogs = defineStore('dialogs', {
  actions: {
    openUserSettings: () => frontend().openUserSettingsDialog('audio'),
    openUserSettingsCamera: () => frontend().openUserSettingsDialog('camera'),
    openInspector: () => inspector().openInspector(),

    async openQualityDialog() {
      await frontend().openQualityDialog()
    },

    async openInviteDialog() {
      const { orvelle } = useRoom()
      if (!orvelle) return
      logger.warnIfFails('Failed to set the room to invite to', () => frontend().setOrvelleForInvite(toRaw(orvelle)))
      await frontend().openEmailInviteDialog()
      useView().buttonsExpanded = false
    },
  },
})
