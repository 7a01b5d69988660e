import type { DocumentChange } from 'firebase/firestore'

type Change<Content> = Pick<DocumentChange<Content>, 'type' | 'oldIndex' | 'newIndex' | 'doc'>

/** Returns the list after a snapshot's changes, which must be passed in their original order. */
export function applyDocChanges<Content, Element>(
  list: readonly Element[],
  changes: Change<Content>[],
  read: (document: Change<Content>['doc']) => Element,
): Element[] {
  const changed = [...list]
  for (const { type, oldIndex, newIndex, doc } of changes) {
    if (type !== 'added') changed.splice(oldIndex, 1)
    if (type !== 'removed') changed.splice(newIndex, 0, read(doc))
  }
  return changed
}
