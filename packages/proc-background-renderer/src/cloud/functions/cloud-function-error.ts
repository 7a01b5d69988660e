import { errorTextOf } from './error-text-of.ts'

/** The error that an answer with a status of 400 or more tells of, in the server's words. */
export async function cloudFunctionError(answer: Response): Promise<Error> {
  if (answer.status < 400) throw new Error('not an error response')
  const text = errorTextOf((await answer.text()) || answer.statusText).replace(/^Error:\s*/, '')
  return new Error(text.charAt(0).toUpperCase() + text.slice(1))
}
