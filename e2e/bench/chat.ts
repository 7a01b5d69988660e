import { randomBytes } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { FileTransferConstants } from '@orvelle/lib-ipc/peer/file-transfer-constants.ts'
import { type Figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { Chat, chatDataOf } from '../fixtures/meeting/chat.ts'
import type { Member } from '../fixtures/meeting/member.ts'
import { launchTeam } from '../fixtures/meeting/team.ts'

const { CHUNK_SIZE, CHUNK_INTERVAL_MS, MAX_FILE_SIZE } = FileTransferConstants
const dayCount = 10
const messagesPerDay = 500
const roundCount = 5
const keyCount = 40

/** A long history against an empty one, and the largest attachment against the time that its pauses take. */
export async function benchChat(): Promise<Figure[]> {
  const { office, members, room } = await launchTeam(['Ann', 'Bob'])
  const [ann, bob] = members
  return office.during(async () => {
    await writeHistory(ann, room)
    await Promise.all(members.map((member) => member.join(room)))
    await Promise.all([ann.meets(bob), bob.meets(ann)])
    const chats = await Promise.all([Chat.of(ann), Chat.of(bob)])

    const [long, empty] = [
      await measure(chats[0], room, '.message-item'),
      await measure(chats[1], room, '.empty-state'),
    ]
    const [sender, receiver] = await Promise.all([Chat.of(ann), Chat.of(bob)])
    const transfers = []
    for (let round = 0; round < 3; round++) transfers.push(await timeTransfer(sender, receiver, `File ${round}`))
    return [
      medianTime('history of 5,000 messages shown', long.openings, empty.openings),
      medianTime('key until painted with 5,000 messages', long.keys, empty.keys),
      medianTime('5 MiB attachment arrives', transfers, [(MAX_FILE_SIZE / CHUNK_SIZE) * CHUNK_INTERVAL_MS]),
    ]
  })
}

async function writeHistory(member: Member, { id, name }: OrvelleRecord): Promise<void> {
  const folder = path.join(chatDataOf(member), 'rooms', `${id}_${name}`)
  await mkdir(folder, { recursive: true })
  for (let daysAgo = 1; daysAgo <= dayCount; daysAgo++) {
    const timestamp = new Date(Date.now() - daysAgo * 86_400_000).toISOString()
    const messages = Array.from({ length: messagesPerDay }, (_item, index) => ({
      id: `${daysAgo}-${index}`,
      sender: 'Bob',
      text: `Message ${index} has **bold** words, \`code\` and a link: https://example.org/${index}`,
      timestamp,
    }))
    const file = path.join(folder, `${timestamp.slice(0, 10)}_${id}_${name}.json`)
    await writeFile(file, JSON.stringify(messages, null, 2))
  }
}

/** Asks for a new chat window again and again, then types into the last one. */
async function measure({ member, page }: Chat, { id, name }: OrvelleRecord, shown: string) {
  const openings = []
  for (let round = 0; round < roundCount; round++) {
    await Promise.all([page.waitForEvent('close'), member.person.do(() => services.windowCreation.destroyChatWindow())])
    const requestedAt = await member.person.do(
      async (queryParams) => {
        const time = Date.now()
        const bounds = { x: 200, y: 100, width: 512, height: 628 }
        await services.windowCreation.createWindow('Orvelle Chat', { bounds, queryParams })
        return time
      },
      { room: name, orvelleId: id },
    )
    page = await member.application.page('chat')
    openings.push((await page.evaluate(timeOfPaintWith, shown)) - requestedAt)
  }

  const field = page.getByLabel('Message', { exact: true })
  const keys = await field.evaluateHandle((element) => {
    const times: number[] = []
    element.addEventListener('keydown', ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp))),
    )
    return times
  })
  await field.pressSequentially('x'.repeat(keyCount), { delay: 80 })
  return { openings, keys: await keys.jsonValue() }
}

/** The clock's time after the first frame that has such an element. */
async function timeOfPaintWith(selector: string): Promise<number> {
  do await new Promise(requestAnimationFrame)
  while (!document.querySelector(selector))
  await new Promise((resolve) => setTimeout(resolve))
  return Date.now()
}

async function timeTransfer(sender: Chat, receiver: Chat, text: string): Promise<number> {
  await sender.attach(['file.pdf', randomBytes(MAX_FILE_SIZE)])
  await sender.field.fill(text)
  const sentAt = Date.now()
  await sender.field.press('Enter')
  const id = await receiver.message(text).getAttribute('data-message-id')
  return (await receiver.page.evaluate(timeOfPaintWith, `[data-message-id="${id}"] .attachment-actions`)) - sentAt
}
