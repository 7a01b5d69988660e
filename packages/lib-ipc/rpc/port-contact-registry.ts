import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import type { IpcRenderer } from 'electron'
import { windowClosedChannel } from './wire.ts'

/** Another window to which this one has a direct MessagePort. */
export interface PortContact {
  windowId: number
  webContentsId: number
  /** The window's kind. */
  role: string
  port: MessagePort
}

type PortContactEvents = { 'new-contacts': [contacts: PortContact[]]; 'contact-removed': [contact: PortContact] }

/** The direct contacts that the main process gives a window in the "--orvelle-direct-ipc" mode. */
export class PortContactRegistry extends DelegatingEventEmitter<PortContactEvents> {
  static #instance: PortContactRegistry | undefined
  readonly #contacts = new Map<number, PortContact>()

  static instance(): PortContactRegistry {
    return (this.#instance ??= new PortContactRegistry())
  }

  subscribe(page: Pick<IpcRenderer, 'on'>): void {
    page.on('ipc-registry:ports-added', ({ ports }, records: Omit<PortContact, 'port'>[]) =>
      this.addContacts(records.map((record, index) => ({ ...record, port: ports[index]! }))),
    )
    page.on(windowClosedChannel, (_event, webContentsId: number) => {
      const contact = this.get(webContentsId)
      if (contact) this.removeContact(contact)
    })
  }

  addContacts(contacts: PortContact[]): void {
    for (const contact of contacts) this.#contacts.set(contact.webContentsId, contact)
    this.emit('new-contacts', contacts)
  }

  removeContact(contact: PortContact): void {
    this.#contacts.delete(contact.webContentsId)
    this.emit('contact-removed', contact)
  }

  get(webContentsId: number): PortContact | null {
    return this.#contacts.get(webContentsId) ?? null
  }

  getAll(): PortContact[] {
    return [...this.#contacts.values()]
  }
}
