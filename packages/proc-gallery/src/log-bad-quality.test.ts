// @vitest-environment jsdom
import './testing/fakes.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { CallQualityDescriptor } from '@orvelle/lib-ipc/contracts/types/call-quality.ts'
import { expect, test, vi } from 'vitest'
import { logBadQuality } from './log-bad-quality.ts'
import { useQuality } from './stores/quality.ts'

test('bad quality is written every five seconds, and once after it has ended', () => {
  vi.useFakeTimers({ now: 0 })
  const writtenAt: number[] = []
  vi.spyOn(console, 'log').mockImplementation(() => writtenAt.push(Date.now()))
  logBadQuality(new Scope())
  useQuality().onCallQualityChanged({ overall: { level: 'bad' } } as CallQualityDescriptor)
  vi.advanceTimersByTime(12_000)
  useQuality().onCallQualityChanged({ overall: { level: 'good' } } as CallQualityDescriptor)
  vi.advanceTimersByTime(20_000)
  expect(writtenAt).toEqual([1000, 6000, 11_000, 16_000])
})
