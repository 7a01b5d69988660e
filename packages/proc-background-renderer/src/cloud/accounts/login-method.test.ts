import { expect, test } from 'vitest'
import { loginMethodAmong } from './login-method.ts'

const unsupported = 'Sign in with github.com, phone is not supported. Please choose a different account.'

test.each([
  [[], undefined],
  [['google.com', 'password'], { type: 'password' }],
  [['google.com'], { type: 'google' }],
  [['github.com', 'phone'], { type: 'error', message: unsupported }],
])('an account with %j', (methods, method) => expect(loginMethodAmong(methods)).toEqual(method))
