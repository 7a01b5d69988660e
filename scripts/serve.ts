// Runs the cloud and the conference server for a team: npm run serve -- --help
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { log } from '@orvelle/team-server/log.ts'
import { readOptions, usage } from '@orvelle/team-server/options.ts'
import { serve } from '@orvelle/team-server/serve.ts'

const args = process.argv.slice(2)
if (args.length === 0 || args.includes('--help')) {
  console.log(usage)
  process.exit()
}

try {
  const options = await readOptions(args)
  await serve(options)
  log(`Open TCP port ${options.port}.`)
  if (!options.conferenceUrl) {
    log(
      `Open UDP ports ${options.mediaPorts} of ${options.mediaAddress}, enough for ${options.callers} people in calls.`,
    )
  }
  log(`Members set serverUrl to ${options.origin}`)
  // Whoever reads the outbox can reset any password, so its address doesn't belong into a log.
  const outbox = path.join(options.folder, 'outbox-address')
  if (process.stdout.isTTY) log(`The mails are in ${readFileSync(outbox, 'utf8').trim()}`)
} catch (error) {
  console.error(`The team server can't run: ${(error as Error).message}`)
  process.exit(1)
}
