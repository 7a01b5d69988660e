/** The two players have the colours of a session's first two members. */
export const userColorId = 0
export const botColorId = 1
