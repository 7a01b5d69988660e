import { expect, test } from 'vitest'
import { findHiddenDomain } from './find-hidden-domain.ts'

test.each([
  ["var config = { hosts: {}, hiddenDomain: 'recorder.example' }", 'recorder.example'],
  ["const other = 1; let config = { hiddenDomain: 'a' }; config.hiddenDomain = 'b'", 'a'],
  ["var config = { 'hiddenDomain': 'quoted' }", undefined],
  ['var config = { hiddenDomain: `template` }', undefined],
  ["var config = { [hiddenDomain]: 'computed' }", undefined],
  ['var config', undefined],
])('finds the hidden domain in %j', (script, domain) => {
  expect(findHiddenDomain(script)).toBe(domain)
})

test.each(['config = {}', 'var config = {', '<html>'])('refuses %j', (script) => {
  expect(() => findHiddenDomain(script)).toThrow()
})
