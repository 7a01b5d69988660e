import { messageOf } from '@orvelle/lib-base/is-error.ts'
import { joinFailureNotice } from './join-error.ts'

const { title } = joinFailureNotice()

/** Ends a request to the cloud. Error boxes show the message, and the browser's own means little to a user. */
export const unreachable = (cause: unknown) => new Error(`${title}. Please try again.`, { cause })

/** Such an error may have been wrapped on its way, so only its text tells. */
export const isUnreachable = (error: unknown) => messageOf(error).includes(title)
