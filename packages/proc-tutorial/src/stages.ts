import type { Scope } from '@orvelle/lib-base/scope.ts'
import { reactive, watch } from 'vue'
import { useTicTacToe } from './store.ts'

const descriptionDelayMs = 2000
const instructionDelayMs = 4000
const secondStageDelayMs = 2000
const invitationDelayMs = 3000
const finishedBoardMs = 3000
const movesBeforeSecondStage = 3

const headlines = {
  initial: {
    title: 'Great job!',
    description: 'Users you invite to this Orvelle can see and co-edit this window now.',
  },
  secondary: {
    title: 'Feel free to keep playing',
    description: 'But just like with Orvelle, it’s best with other people!',
  },
}

export type Stages = ReturnType<typeof revealStages>

/** What the page shows at this moment. The texts come in two timed stages, which never run backwards. */
export function revealStages(scope: Scope) {
  const store = useTicTacToe()
  const stages = reactive({
    showGameBoard: true,
    title: '',
    description: '',
    showInstructionColumn: false,
    showInviteYourTeam: false,
  })
  let cancelUseCases = () => {}

  function showHeadline({ title, description }: typeof headlines.initial) {
    Object.assign(stages, { title, description: '' })
    scope.after(descriptionDelayMs, () => (stages.description = description))
  }

  function fadeInInitialElements() {
    showHeadline(headlines.initial)
    scope.after(instructionDelayMs, () => (stages.showInstructionColumn = true))
  }

  function fadeInSecondaryElements() {
    showHeadline(headlines.secondary)
    scope.after(invitationDelayMs, () => (stages.showInviteYourTeam = true))
  }

  function swapBoard(isComplete: boolean) {
    cancelUseCases()
    if (isComplete) cancelUseCases = scope.after(finishedBoardMs, () => (stages.showGameBoard = false))
    else stages.showGameBoard = true
  }

  const isUnderWay = () => store.game.turnNumber > movesBeforeSecondStage
  scope.add(watch(() => store.hasShared, fadeInInitialElements, { once: true }))
  scope.add(watch(isUnderWay, () => scope.after(secondStageDelayMs, fadeInSecondaryElements), { once: true }))
  scope.add(watch(() => store.game.isComplete, swapBoard))
  return stages
}
