import { expect, test } from 'vitest'
import { maskAddresses } from './mask-addresses.ts'

const reflexive = 'candidate:1 1 udp 2122 203.0.113.7 50000 typ srflx raddr 10.0.0.7 rport 50000'
const relay = 'candidate:2 1 udp 2122 198.51.100.9 3478 typ relay raddr 203.0.113.7 rport 50000'

test.each([
  ['candidate:3 1 udp 2122 fe80::1 50000 typ host', 'candidate:3 1 udp 2122 x:x:x:x:x:x:x:x 50000 typ host'],
  [reflexive, 'candidate:1 1 udp 2122 x.x.x.x 50000 typ srflx raddr x.x.x.x rport 50000'],
  [relay, 'candidate:2 1 udp 2122 198.51.100.9 3478 typ relay raddr x.x.x.x rport 50000'],
  ['', ''],
])('the candidate "%s" is masked', (candidate, masked) => {
  const given = { candidate, sdpMid: '0' }
  expect(maskAddresses('onicecandidate', given)).toEqual({ candidate: masked, sdpMid: '0' })
  expect(given.candidate).toBe(candidate)
})

test('the empty end-of-candidates marker is left unchanged', () => {
  expect(maskAddresses('onicecandidate', null)).toBeNull()
})

test('addresses and passwords are masked in a copy of a session description', () => {
  const lines = ['v=0', 'c=IN IP4 10.0.0.7', 'a=rtcp:50000 IN IP4 10.0.0.7', `a=${relay}`, 'a=ice-pwd:secret', '']
  const description = { type: 'offer', sdp: lines.join('\r\n') }
  const masked = maskAddresses('setLocalDescription', description) as RTCSessionDescriptionInit
  expect(masked.sdp!.split('\r\n')).toEqual([
    'v=0',
    'c=IN IP4 x.x.x.x',
    'a=rtcp:9 IN IP4 x.x.x.x',
    'a=candidate:2 1 udp 2122 198.51.100.9 3478 typ relay raddr x.x.x.x rport 50000',
    'a=ice-pwd:x',
    '',
  ])
  expect(description.sdp).toContain('secret')
})

test('statistics keep only the own address of a relay', () => {
  const local = { candidateType: 'srflx', address: '203.0.113.7', ip: '203.0.113.7', relatedAddress: '10.0.0.7' }
  const relayed = { candidateType: 'relay', address: '198.51.100.9', relatedAddress: '203.0.113.7' }
  expect(maskAddresses('getstats', { local, relayed })).toEqual({
    local: { candidateType: 'srflx', address: 'x.x.x.x', ip: 'x.x.x.x', relatedAddress: 'x.x.x.x' },
    relayed: { candidateType: 'relay', address: '198.51.100.9', relatedAddress: 'x.x.x.x' },
  })
})
