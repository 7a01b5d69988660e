import { Scope } from '@orvelle/lib-base/scope.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Drawings } from './drawings.ts'

test.for([
  ['bob', 'bob', 2],
  ['bob', 'cy', 0],
  ['unknown', 'cy', 2],
] as const)('device %s, drawing as %s, gets %i changes to the overlays', ([deviceId, authorId, count]) => {
  const post = vi.spyOn(BroadcastChannel.prototype, 'postMessage').mockClear()
  const scope = new Scope()
  onTestFinished(() => scope.end())
  const drawings = new Drawings(scope, { localColorId: () => 0, broadcast: async () => {} })
  const sender = { jid: 'bob', deviceId, colorId: 2 }
  const point = { x: 0, y: 0 }
  const names = { authorId, receiverId: 'ann:window:1' }

  const drawing = { ...names, clock: 0, surfaceType: 'window' as const, colorId: 1, path: [point] }
  drawings.receive(sender, { event: 'NEW_DRAWING', drawing })
  drawings.receive(sender, { event: 'EXTEND_DRAWING', update: { ...names, drawingId: 0, pointId: 1, point } })

  expect(post).toHaveBeenCalledTimes(count)
  if (count) expect(post.mock.calls[0]![0]).toMatchObject({ payload: { colorId: 2 } }) // Not what the member says.
})
