import { deleteApp, initializeApp } from 'firebase/app'
import * as auth from 'firebase/auth'
import * as database from 'firebase/database'
import { connectStorageEmulator, getStorage } from 'firebase/storage'
import { JSDOM } from 'jsdom'
import { verifyAddress } from './verify-address.ts'

/**
 * In Node the Firestore SDK would use gRPC. The application runs in pages, so we load the browser build, which needs
 * only XMLHttpRequest.
 */
globalThis.XMLHttpRequest = new JSDOM('', { url: 'http://orvelle.localhost' }).window.XMLHttpRequest
const browserBuild = new URL('./dist/index.esm.js', import.meta.resolve('@firebase/firestore/package.json'))
export const firestore = (await import(browserBuild.href)) as typeof import('firebase/firestore')

database.forceWebSockets()

const project = { apiKey: 'local', projectId: 'orvelle', appId: 'local', storageBucket: 'orvelle' }
let count = 0

/** Creates a client of the cloud on this port, or of a team's server with this address, with the unmodified SDK. */
export function makeClient(server: number | string) {
  const origin = typeof server === 'number' ? `http://127.0.0.1:${server}` : server
  const { protocol, host, hostname, port } = new URL(origin)
  const app = initializeApp(project, `client ${count++}`)
  const accounts = auth.initializeAuth(app, { persistence: auth.inMemoryPersistence })
  auth.connectAuthEmulator(accounts, origin, { disableWarnings: true })
  const ssl = protocol === 'https:'
  const documents = firestore.initializeFirestore(app, { ignoreUndefinedProperties: true, host, ssl })
  const realtime = database.getDatabase(app, `${origin}?ns=orvelle`)
  const pictures = getStorage(app)
  connectStorageEmulator(pictures, hostname, Number(port))
  return {
    accounts,
    documents,
    realtime,
    pictures,
    end: () => deleteApp(app),
    /** Calls a cloud function as the signed-in user and returns the response. */
    call: async (name: string, query: Record<string, string> = {}, body?: object) => {
      const token = await accounts.currentUser?.getIdToken()
      return fetch(`${origin}/orvelle/us-central1/${name}?${new URLSearchParams(query).toString()}`, {
        headers: { Authorization: `Bearer ${token}` },
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
      })
    },
  }
}

const signUp = (accounts: auth.Auth, email: string, name: string) =>
  auth.createUserWithEmailAndPassword(accounts, email, `${name} has a secret`)

/** Somebody with an account and a profile, signed in on a client of their own. The address isn't verified yet. */
export async function makeNewcomer(server: number | string, name: string, enter = signUp) {
  const client = makeClient(server)
  const email = `${name.toLowerCase()}@example.com`
  const { uid } = (await enter(client.accounts, email, name)).user
  await firestore.setDoc(firestore.doc(client.documents, 'users', uid), { uid, name, email, emailVerified: false })
  return { ...client, uid, name, email }
}

/** The same with a verified address. */
export async function makePerson(cloud: { port: number; folder: string }, name: string) {
  const person = await makeNewcomer(cloud.port, name)
  await verifyAddress(cloud, person.uid)
  return person
}

export type Person = Awaited<ReturnType<typeof makePerson>>
