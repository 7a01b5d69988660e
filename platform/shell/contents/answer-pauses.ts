import type { DevToolsSession } from '../engine/dev-tools.ts'

/** Answers the synchronous requests that a page makes through a debugger pause. Any other pause is resumed. */
export async function answerPauses(
  session: DevToolsSession,
  answer: (request: Uint8Array) => Uint8Array,
): Promise<void> {
  session.on('Debugger.paused', async ({ callFrames: [frame] }) => {
    const evaluate = async (expression: string) => {
      const { callFrameId } = frame!
      const { result } = await session.send('Debugger.evaluateOnCallFrame', {
        callFrameId,
        expression,
        returnByValue: true,
      })
      return result.value as unknown
    }
    try {
      const request = await evaluate(`typeof exchange === 'object' && exchange.request`)
      if (typeof request === 'string') {
        const found = Buffer.from(answer(Buffer.from(request, 'latin1')))
        await evaluate(`exchange.answer = ${JSON.stringify(found.toString('latin1'))}`)
      }
      await session.send('Debugger.resume')
    } catch (error) {
      console.warn('A page went before its question was answered', error)
    }
  })
  await session.send('Debugger.enable', {})
}
