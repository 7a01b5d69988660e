import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { logger } from '../logger.ts'

const fontSizeKey = 'messageFontSize'
const autoSaveKey = 'chatAutoSaveEnabled'
const fontSizes = ['small', 'medium', 'large', 'xlarge'] as const

/** The two settings that outlast a restart. */
export const usePreferences = defineStore('preferences', () => {
  const fontSize = ref(fontSizes.find((size) => size === localStorage.getItem(fontSizeKey)) ?? 'medium')
  const autoSaveEnabled = ref(localStorage.getItem(autoSaveKey) !== 'false')

  watch(fontSize, (size) => {
    localStorage.setItem(fontSizeKey, size)
    logger.info(`Font size updated to: ${size}`)
  })
  watch(autoSaveEnabled, (isOn) => localStorage.setItem(autoSaveKey, String(isOn)))

  return { fontSize, autoSaveEnabled }
})
