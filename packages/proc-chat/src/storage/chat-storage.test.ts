import { beforeEach, expect, test, vi } from 'vitest'
import { message, today } from '../testing/samples.ts'
import { ChatStorage } from './chat-storage.ts'
import { MemoryFiles } from './memory-files.ts'

const room = 'rooms/ab_c_Design_Review'
const dayFile = (day: string, folder = room) => `${folder}/2026-${day}_ab_c_Design_Review.json`
const on = (day: string, id: string) => message(id, { timestamp: `2026-${day}T23:59:59.999Z` })

let files: MemoryFiles
let storage: ChatStorage

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(today), toFake: ['Date'] })
  files = new MemoryFiles()
  storage = new ChatStorage(files, 'Design Review', 'ab/c')
})

test('overlapping saves all count, and days load in order with their quotes filled in', async () => {
  const reply = { ...on('07-12', 'b'), replyToMessageId: 'a' }
  await Promise.all([reply, on('07-12', 'c'), on('07-11', 'a'), reply].map((each) => storage.saveMessage(each)))
  files.texts.set(dayFile('07-10'), JSON.stringify([7, { id: 'no time', sender: 'Ann' }]))
  expect(await storage.loadMessages()).toMatchObject([{ id: 'a' }, { replyToMessage: { text: 'a' } }, { id: 'c' }])
})

test('an edit or a deletion changes only a stored message, and a day file goes with its last one', async () => {
  await storage.saveMessage(message('a'))
  await storage.editMessage(message('unknown'), 'new')
  await storage.deleteMessage(message('unknown'))
  await storage.editMessage(message('a'), 'new')
  expect(await storage.loadMessages()).toMatchObject([{ text: 'new', isEdited: true }])
  await storage.deleteMessage(message('a'))
  expect(files.texts.size).toBe(0)
})

test('a day that the load could not read is never replaced by a part of it', async () => {
  files.texts.set(dayFile('07-11'), JSON.stringify([on('07-11', 'a')]))
  files.texts.set(dayFile('07-12'), '{ damaged')
  vi.spyOn(files, 'read').mockRejectedValueOnce(new Error('busy'))
  expect(await storage.loadMessages()).toEqual([])

  await storage.saveMessages([on('07-11', 'b'), on('07-12', 'c')])
  expect([files.idsIn(dayFile('07-11')), files.idsIn(dayFile('07-12'))]).toEqual([['a', 'b'], ['c']])
  expect(files.texts.get(`${dayFile('07-12')}.bad`)).toBe('{ damaged')

  vi.spyOn(files, 'read').mockRejectedValueOnce(new Error('busy'))
  await expect(storage.saveMessage(on('07-11', 'd'))).rejects.toThrow('busy')
})

test('what is older than 30 days moves to the archive, and joins what is there', async () => {
  const archive = `${room}/archive`
  files.texts.set(dayFile('06-11', archive), JSON.stringify([on('06-11', 'a'), on('06-11', 'b')]))
  files.texts.set(`${room}/attachments/2026-06-11_f_a.png`, '')
  await storage.saveMessages([on('06-10', 'z'), on('06-11', 'b'), on('06-11', 'c'), on('06-12', 'd')])
  await storage.archiveOldFiles()
  expect(await storage.loadMessages()).toMatchObject([{ id: 'd' }])
  expect(['06-10', '06-11'].map((day) => files.idsIn(dayFile(day, archive)))).toEqual([['z'], ['a', 'b', 'c']])
  expect(files.texts.has(`${archive}/attachments/2026-06-11_f_a.png`)).toBe(true)
})

test('what a clock that was far ahead has sent to the archive comes back', async () => {
  await storage.saveMessages([on('07-11', 'a'), on('07-12', 'b')])
  files.texts.set(`${room}/attachments/2026-07-12_f_a.png`, '')
  const before = [...files.texts]
  for (const now of ['2027-07-12', today]) {
    vi.setSystemTime(new Date(now))
    await storage.archiveOldFiles()
  }
  expect([...files.texts].sort()).toEqual(before.sort())
})

test("a damaged old file doesn't hold up the archive", async () => {
  await storage.saveMessage(on('06-11', 'b'))
  files.texts.set(dayFile('06-10'), '{ damaged')
  files.texts.set(dayFile('06-10', `${room}/archive`), JSON.stringify([on('06-10', 'a')]))
  await storage.archiveOldFiles()
  expect(['06-10', '06-11'].map((day) => files.idsIn(dayFile(day, `${room}/archive`)))).toEqual([['a'], ['b']])
  expect(files.texts.get(`${dayFile('06-10')}.bad`)).toBe('{ damaged')
})

test('an attachment never overwrites another', async () => {
  const first = await storage.saveAttachment(new File(['one'], 'a.txt'), 'f')
  const second = await storage.saveAttachment(new File(['other'], 'a.txt'), 'f')
  expect(second).toBe(`${room}/attachments/2026-07-12_f_a_2.txt`)
  expect(files.texts.get(first)).toBe('one')
  expect(await storage.sizes()).toEqual({ messageFilesTotalSizeBytes: 0, todayAttachmentsSizeBytes: 8 })
})
