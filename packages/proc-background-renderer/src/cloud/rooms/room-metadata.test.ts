import { expect, test, vi } from 'vitest'
import { shouldAutoStartTranscription } from './room-metadata.ts'

vi.mock('../firebase-app.ts', () => ({ isDevelopmentProject: false }))
vi.mock('../functions/identity-token.ts', () => ({ identityToken: async () => 'token' }))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ settings: { productApiUrl: 'https://api.example' } }),
}))

const backend = (host: string) => Response.json({ api_host: host })
const metadata = (value: unknown) => Response.json({ auto_start_transcription: value })

function ask(...answers: Response[]) {
  const fetch = vi.fn(async (_address: string, _options: RequestInit) => answers.shift())
  vi.stubGlobal('fetch', fetch)
  return { fetch, result: shouldAutoStartTranscription({ uid: 'ann' }, 'a/b').catch(String) }
}

test.each([
  [[new Response('', { status: 404 })], false],
  [[new Response('no', { status: 400 })], 'Error: Cannot fetch Tolvane backend: 400 no'],
  [[backend('')], 'Error: Invalid hostname returned for TV backend'],
  [[backend('eu.example'), metadata('true')], false],
  [[backend('eu.example'), metadata(true)], true],
])('answers %# give %s', async (answers, expected) => {
  expect(await ask(...answers).result).toBe(expected)
})

test.each([
  ['127.0.0.1:8080', 'http'],
  ['127.0.0.1.evil.example', 'https'],
])('the token goes to %s over %s', async (host, scheme) => {
  const { fetch, result } = ask(backend(host), metadata(true))
  await result
  expect(fetch).toHaveBeenLastCalledWith(
    expect.stringContaining(`${scheme}://${host}/api/unstable/orvelle/a%2Fb/metadata?orvelle-version=`),
    { headers: { 'orvelle-id-token': 'token' } },
  )
})
