// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { useLayout } from './use-layout.ts'

const key = 'orvelle:inspector'
const openSections = ({ visible }: ReturnType<typeof useLayout>) =>
  Object.entries(visible).flatMap(([name, isOpen]) => (isOpen ? [name] : []))

beforeEach(() => localStorage.clear())

test('"Expand" and "Collapse" leave the contacts and the remote config alone', () => {
  const layout = useLayout()
  layout.visible.ipcContacts = true
  expect(layout.allHidden.value).toBe(true)
  layout.toggleAll()
  expect(openSections(layout)).toHaveLength(11)
  expect(layout.visible.remoteConfig).toBe(false)
  layout.toggleAll()
  expect(openSections(layout)).toEqual(['ipcContacts'])
})

test('restores the size and the stored sections, and keeps unknown members', async () => {
  localStorage.setItem(key, JSON.stringify({ callQuality: { visible: true }, misc: {}, future: [1] }))
  const first = useLayout()
  expect(openSections(first)).toEqual(['callQuality'])
  expect(first.storedSize).toBeUndefined()

  first.save({ width: 1000, height: 700 })
  Object.assign(first.visible, { session: true, localDesktops: true, videoServers: true })
  await nextTick()
  const second = useLayout()
  expect(openSections(second)).toEqual(['session', 'callQuality'])
  expect(second.storedSize).toEqual({ width: 1000, height: 700 })
  expect(JSON.parse(localStorage.getItem(key)!)).toMatchObject({ future: [1], profiler: { visible: false } })
})

test.each(['{broken', 'null'])('starts collapsed when %s is stored, and replaces it', (text) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  localStorage.setItem(key, text)
  const layout = useLayout()
  expect(openSections(layout)).toEqual([])
  layout.save()
  expect(JSON.parse(localStorage.getItem(key)!)).toMatchObject({ misc: { visible: false } })
})
