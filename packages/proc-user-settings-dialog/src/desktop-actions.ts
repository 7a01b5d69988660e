import { desktop, frontend, shell } from './clients.ts'
import { inBackground } from './logger.ts'

export function openExternal(address: string): void {
  inBackground(`open ${address}`, () => shell.openExternal(address))
}

export function showErrorBox(title: string, content: string): void {
  inBackground('show an error box', () => desktop.showErrorBox({ title, content }))
}

export function closeDialog(): void {
  inBackground('close the dialog', () => frontend().closeDialog())
}
