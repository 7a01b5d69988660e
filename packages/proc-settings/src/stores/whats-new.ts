import { defineStore } from 'pinia'
import { logger, updater } from '../clients.ts'
import { useNavigation } from './navigation.ts'
import { usePreferences } from './preferences.ts'

/** The release notes, shown once for each version. */
export const useWhatsNew = defineStore('whats-new', {
  state: () => ({
    /** The version whose notes the view shows. */
    whatsNewVersion: '',
    /** Markdown by version. */
    whatsNew: {} as Record<string, string>,
  }),
  actions: {
    async fetchWhatsNew(version: string): Promise<string | undefined> {
      const notes = await updater.fetchWhatsNew(version)
      if (!notes) return undefined
      this.whatsNew[notes.version] = notes.md
      return notes.md
    },

    /** Shows the room list instead when the notes have been seen or there are none. */
    async maybeGotoWhatsNewView({ version, ignorePreviousView }: { version: string; ignorePreviousView?: boolean }) {
      const navigation = useNavigation()
      const { hasSeenWhatsNew } = usePreferences().localAppSettings
      if (hasSeenWhatsNew[version] && !ignorePreviousView) return navigation.gotoUserView()
      const notes = await logger.errorIfFails('Failed to fetch latest release notes', this.fetchWhatsNew(version))
      // On a slow network the user has gone on meanwhile. The next start shows the notes.
      if (navigation.isFillingIn) return
      if (!notes) return navigation.gotoUserView()
      this.whatsNewVersion = version
      hasSeenWhatsNew[version] = true
      await navigation.changeView('WhatsNew')
    },
  },
})
