// Runs the cloud and the conference server for a team: npm run serve -- --help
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
  console.log(`Open TCP port ${options.port} and UDP ports ${options.mediaPorts} of ${options.mediaAddress}.`)
  console.log(`Members set serverUrl to ${options.origin}`)
} catch (error) {
  console.error(`The team server can't run: ${(error as Error).message}`)
  process.exit(1)
}
