import type { DevToolsSession } from '../engine/dev-tools.ts'
import { nativeTheme } from '../system/native-theme.ts'

/** Applies the application's light or dark colour scheme to a page until the returned function is called. */
export function followTheme(session: DevToolsSession): () => void {
  const apply = () => {
    const value = nativeTheme.shouldUseDarkColors ? 'dark' : 'light'
    const media = { features: [{ name: 'prefers-color-scheme', value }] }
    session.send('Emulation.setEmulatedMedia', media).catch(() => {}) // The page has gone.
  }
  apply()
  nativeTheme.on('updated', apply)
  return () => nativeTheme.off('updated', apply)
}
