const rules = [
  { text: 'Eight or more Characters', pattern: /.{8}/s },
  { text: 'One uppercase character', pattern: /[A-Z]/ },
  { text: 'One lowercase character', pattern: /[a-z]/ },
  { text: 'One number', pattern: /[0-9]/ },
]

/** The rules for a new password, each with whether this one meets it. */
export const checkPassword = (password: string) =>
  rules.map(({ text, pattern }) => ({ text, isMet: pattern.test(password) }))
