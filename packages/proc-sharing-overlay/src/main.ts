import { possessiveFirstName } from './possessive-first-name.ts'

const name = possessiveFirstName(new URLSearchParams(location.search).get('userName'))
if (name) for (const place of document.querySelectorAll('.name')) place.textContent = name
