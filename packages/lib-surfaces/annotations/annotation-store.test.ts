import { Scope } from '@orvelle/lib-base/scope.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AnnotationStore } from './annotation-store.ts'
import { whenAuthorIdle } from './drawing-expiry.ts'

const at = (x: number) => ({ x, y: 0 })
const surface = { surfaceType: 'window', receiverId: 'ann:window:1', colorId: 1 } as const
const stroke = (clock: number, authorId = 'bob') => ({ ...surface, clock, authorId, path: [at(0)] })
const point = (drawingId: number, pointId: number, x: number) => ({
  ...surface,
  drawingId,
  authorId: 'bob',
  pointId,
  point: at(x),
})

test("the clock passes every stroke that was seen, but not one near the range's end", () => {
  const store = new AnnotationStore()
  const draw = () => store.initLocalDrawing({ ...surface, authorId: 'ann', initialPosition: at(0) }).clock
  const clocks = [9, 2, 2 ** 30].map((clock) => (store.integrateRemoteDrawing(stroke(clock)), draw()))

  expect(clocks).toEqual([10, 11, 12])
  expect(store.getDrawings().map(({ clock }) => clock)).toEqual([2 ** 30, 10, 11, 12, 2, 9])
})

test('a repeated stroke or point is merged once, and a point never leaves a gap', () => {
  const store = new AnnotationStore()
  store.integrateRemoteDrawing(stroke(0))
  for (const update of [point(0, 5, 1), point(0, 2, 2), point(0, 1, 3), point(7, 1, 4)]) {
    store.integrateRemotePoint(update)
  }
  store.integrateRemoteDrawing(stroke(0))

  expect(store.getDrawings()).toEqual([{ ...stroke(0), path: [at(0), at(3), at(2)] }])
})

test("an author who never rests loses the oldest strokes, and nobody else's", () => {
  const store = new AnnotationStore()
  const path = Array(100).fill(at(0))
  store.integrateRemoteDrawing(stroke(0, 'cy'))
  for (let clock = 0; clock < 1000; clock++) store.integrateRemoteDrawing({ ...stroke(clock), path })
  store.integrateRemotePoint(point(999, 100, 1))

  const clocksOf = (author: string) =>
    store
      .getDrawings()
      .filter(({ authorId }) => authorId === author)
      .map(({ clock }) => clock)
  expect(clocksOf('bob')).toEqual(Array.from({ length: 99 }, (_, index) => 901 + index))
  expect(clocksOf('cy')).toEqual([0])
})

test("an author's strokes expire together once that author rests", () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const store = new AnnotationStore()
  whenAuthorIdle(new Scope(), store, 7000, (authorId) => store.deleteDrawingsOf(authorId))
  for (const drawing of [stroke(0), stroke(1), stroke(0, 'cy')]) store.integrateRemoteDrawing(drawing)

  vi.advanceTimersByTime(5000)
  store.integrateRemotePoint(point(1, 1, 1))
  vi.advanceTimersByTime(6999)
  expect(store.getDrawings().map(({ authorId }) => authorId)).toEqual(['bob', 'bob'])
  vi.advanceTimersByTime(1)

  expect(store.getDrawings()).toEqual([])
  expect(() => store.addPointToLocalDrawing(point(1, 2, 2))).toThrow('Drawing does not exist (id=1:bob).')
})
