import { collection, type CollectionReference, doc, type DocumentReference } from 'firebase/firestore'
import { firestore } from './firebase-app.ts'

/** Returns a typed reference to a cloud document. */
export const documentAt = <Content>(path: string, ...segments: string[]) =>
  doc(firestore, path, ...segments) as DocumentReference<Content>

export const collectionAt = <Content>(path: string, ...segments: string[]) =>
  collection(firestore, path, ...segments) as CollectionReference<Content>
