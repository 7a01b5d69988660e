import { getDownloadURL, ref, uploadBytes } from 'firebase/storage'
import { expect, test } from 'vitest'
import type { Person } from '../testing/client.ts'
import { startTestCloud } from '../testing/test-cloud.ts'

const smallPicture = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAAB', 'base64')

async function upload({ pictures, uid }: Pick<Person, 'pictures' | 'uid'>, name: string, filler = 0): Promise<string> {
  const picture = ref(pictures, `img/${uid}/${name}`)
  await uploadBytes(picture, Buffer.concat([smallPicture, Buffer.alloc(filler)]), { contentType: 'image/png' })
  return getDownloadURL(picture)
}

test('an account keeps its newest two pictures, none of which is larger than those of the application', async () => {
  const { people } = await startTestCloud()
  const [ann, bob] = (await people('Ann', 'Bob')) as [Person, Person]
  const addresses = [await upload(bob, '1')]
  for (const name of ['3', '2', '1']) addresses.push(await upload(ann, name))
  const answers = await Promise.all(addresses.map((address) => fetch(address)))
  expect(answers.map(({ status }) => status)).toEqual([200, 404, 200, 200])
  await expect(upload(ann, '4', 6_000_000)).rejects.toThrow()
})

test('an account whose address nobody has verified keeps none', async () => {
  const { newcomer } = await startTestCloud()
  await expect(upload(await newcomer('Eve'), '1')).rejects.toThrow('storage/unauthorized')
})
