import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DelegatingEventEmitter } from './emitter.ts'
import { Scope } from './scope.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('ends what it owns once, the newest first, even when a clean-up throws', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const scope = new Scope()
  const ended: string[] = []
  scope.add(() => ended.push('first'))
  scope.child().add(() => ended.push('child'))
  scope.add(() => {
    throw new Error('broken')
  })
  scope.add(() => ended.push('early'))()
  scope.end()
  scope.end()
  scope.add(() => ended.push('late'))
  expect(ended).toEqual(['early', 'child', 'first', 'late'])
})

test('stops its listeners and timers', () => {
  const scope = new Scope()
  const events = new DelegatingEventEmitter<{ ring: [] }>()
  const run = vi.fn()
  scope.on(events, 'ring', run)
  scope.after(10, run)
  scope.every(10, run)
  scope.end()
  events.emit('ring')
  vi.advanceTimersByTime(100)
  expect(run).not.toHaveBeenCalled()
})

test('undoes an answer that comes after the end, and throws the reason', async () => {
  const scope = new Scope()
  const answer = Promise.withResolvers<string>()
  const undo = vi.fn()
  const waiting = scope.child().wait(answer.promise, undo)
  scope.end(new Error('left'))
  answer.resolve('handle')
  await expect(waiting).rejects.toThrow('left')
  expect(undo).toHaveBeenCalledExactlyOnceWith('handle')
})

test('a sleep lasts its time, or until the scope ends', async () => {
  const scope = new Scope()
  const [short, long] = [scope.sleep(10), scope.sleep(1000)]
  vi.advanceTimersByTime(10)
  await short
  scope.end(new Error('left'))
  await expect(long).rejects.toThrow('left')
})
