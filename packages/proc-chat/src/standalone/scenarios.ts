import { timedId } from '@orvelle/lib-base/text.ts'
import { delay, sample } from 'es-toolkit'
import { now } from '../messages/message.ts'
import { emitPageEvent } from '../page-events.ts'

export interface Scenario {
  name: string
  description: string
  /** The label of its button, if the test panel has one for it. */
  button?: string
  execute(): unknown
}

const members = ['Mira Holt', 'Jonas Weller', 'Priya Anand', 'Tomas Reyes', 'Lena Okafor']
const chatLines = [
  'Good morning, everyone!',
  'Can you see my screen?',
  'The build is green again.',
  'I have pushed the fix.',
  'Shall we look at the tests next?',
  'That works for me.',
  'Give me two minutes.',
  'Thanks, that helped a lot!',
]
const systemNotices = [
  'The meeting starts in 5 minutes',
  'Meeting notes were shared',
  'Mira started sharing the screen',
  'We are taking a break of 10 minutes',
  'Recording started',
  'Recording stopped',
]

type Metadata = Record<string, unknown>

function emit(line: { type: string; sender: string; text: string; participantId?: string }, metadata: Metadata): void {
  const message = { ...line, id: timedId('mock'), timestamp: now(), metadata: { source: 'mock-jitsi', ...metadata } }
  emitPageEvent('mockJitsiMessage', { message, timestamp: Date.now() })
}

function say(turn: number, text: string, metadata: Metadata): void {
  const index = turn % members.length
  emit({ type: 'chat', sender: members[index]!, text, participantId: `participant-${index}` }, metadata)
}

const announce = (text: string, metadata: Metadata, type = 'system') => emit({ type, sender: 'System', text }, metadata)

/** Made-up traffic for working on the chat without a session. */
export function createScenarios(): Scenario[] {
  let turn = 0
  return [
    {
      name: 'Simulate Incoming Messages',
      description: 'Simulate messages from different participants',
      button: '📨 Simulate Messages',
      async execute() {
        for (let line = 0; line < 3; line++) {
          say(turn++, sample(chatLines), { room: 'test-room-123' })
          await delay(1000 + Math.random() * 2000)
        }
      },
    },
    {
      name: 'Test Room Switching',
      description: 'Simulate switching between different chat rooms',
      button: '🏠 Test Room Switch',
      execute() {
        const room = sample(['general', 'project-alpha', 'support', 'random'])
        emitPageEvent('roomChanged', { roomId: room, roomName: `Room: ${room}`, timestamp: Date.now() })
        announce(`Welcome to ${room}! You can now chat with participants in this room.`, { room, event: 'room_join' })
      },
    },
    {
      name: 'Test Read-Only Mode',
      description: 'Toggle read-only mode on/off',
      button: '🔒 Test Read-Only',
      execute() {
        const readOnly = Math.random() < 0.5
        const reason = readOnly ? 'Moderator enabled read-only mode' : 'Read-only mode disabled'
        emitPageEvent('readOnlyModeChanged', { readOnly, reason, timestamp: Date.now() })
        announce(readOnly ? '🔒 Read-only mode enabled' : '🔓 Read-only mode disabled', { event: 'readonly_toggle' })
      },
    },
    {
      name: 'Test Message Editing',
      description: 'Simulate message editing from remote participants',
      execute: () =>
        say(0, 'This message was edited! ✏️', { event: 'message_edit', originalMessageId: 'mock-original-123' }),
    },
    {
      name: 'Test File Attachments',
      description: 'Simulate file attachments in messages',
      execute() {
        const slides = 'application/vnd.openxmlformats-officedocument.presentationml.presentation'
        const attachments = [
          { name: 'project-plan.pdf', size: 1_024_000, type: 'application/pdf' },
          { name: 'presentation.pptx', size: 2_048_000, type: slides },
        ]
        say(1, 'Here are the project files:', { attachments })
      },
    },
    {
      name: 'Test System Messages',
      description: 'Simulate system notifications and announcements',
      button: '🔔 Test System Messages',
      execute: () => announce(sample(systemNotices), { event: 'system_notification' }, 'notification'),
    },
    {
      name: 'Test High Message Volume',
      description: 'Simulate many messages in quick succession, to test the performance',
      button: '📊 Test High Volume',
      async execute() {
        const firstLines = ['Quick message', 'Another one', 'Testing performance']
        for (let line = 0; line < 10; line++) {
          say(line, firstLines[line] ?? `Message #${line + 1}`, { performanceTest: true })
          await delay(100)
        }
      },
    },
    {
      name: 'Test Network Disconnection',
      description: 'Simulate network issues and reconnection',
      button: '🌐 Test Network',
      async execute() {
        emitPageEvent('networkStatusChanged', { connected: false, timestamp: Date.now() })
        await delay(3000)
        emitPageEvent('networkStatusChanged', { connected: true, timestamp: Date.now() })
        announce('🌐 Network connection restored', { event: 'network_reconnect' })
      },
    },
  ]
}
