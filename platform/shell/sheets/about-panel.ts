import { app } from '../app/app.ts'
import { dialog } from './dialog.ts'

export function showAboutPanel(): void {
  const { applicationName = '', applicationVersion, version } = app.getAboutPanelOptions()
  const detail = [`Version ${applicationVersion}`, version].filter(Boolean).join('\n')
  void dialog.showMessageBox({ type: 'info', title: `About ${applicationName}`, message: applicationName, detail })
}
