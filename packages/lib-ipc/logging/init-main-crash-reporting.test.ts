import { spawn } from 'node:child_process'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { ORVELLE_VERSION } from '../process/build-environment.ts'

/** Runs a main process that only starts error reporting and then fails in several ways. */
async function runFailingProcess(errorReportAddress: string): Promise<string> {
  const settings = { errorReportAddress, blockedErrorText: '', blockedErrorFile: '' }
  const script = `
    import { initMainCrashReporting } from '${import.meta.dirname}/init-main-crash-reporting.ts'
    initMainCrashReporting(${JSON.stringify(settings)})
    initMainCrashReporting(${JSON.stringify(settings)})
    setTimeout(() => { throw new TypeError('thrown') })
    setTimeout(() => { throw null })
    setTimeout(() => { void Promise.reject(new Error('rejected')) })
    setTimeout(() => { console.log('still here') }, 20)`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, NODE_ENV: 'production' },
  })
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr)])
  return output + errors
}

test('unhandled errors are logged once each, and the main process keeps running', async () => {
  const output = await runFailingProcess('')
  const records = output.split('\n').filter((line) => line.includes('Unhandled error'))
  expect(records.map((line) => line.slice(line.indexOf('kind=')))).toEqual([
    'kind="TypeError" message="thrown"',
    'kind="Error" message="null"',
    'kind="Error" message="rejected"',
  ])
  expect(output).toContain('still here')
})

test('with a DSN, unhandled errors also reach the error-report service', async () => {
  const received: string[] = []
  const service = createServer((request, response) => {
    void text(request)
      .then((body) => received.push(body))
      .then(() => response.end('{}'))
  }).listen(0, '127.0.0.1')
  await new Promise((resolve) => service.once('listening', resolve))
  const { port } = service.address() as AddressInfo
  await runFailingProcess(`http://${'a'.repeat(32)}@127.0.0.1:${port}/1`)
  service.close()

  const reports = received.filter((body) => body.includes('"exception"'))
  const values = reports.map((body) => /"value":"(\w+)"/.exec(body)?.[1])
  expect(values.sort()).toEqual(['null', 'rejected', 'thrown']) // each uses its own connection, so the order varies
  expect(reports[0]).toContain(`"release.version":"${ORVELLE_VERSION}"`)
})
