import { rootLogger } from '../logging/logger.ts'
import { TEST_RUNNER } from '../process/build-environment.ts'
import { installation } from '../settings/installation.ts'

const logger = rootLogger.namespace('firebase-config')
const preferenceKey = 'firebase-config-pref'

/** The development or the production project of the cloud. */
export type FirebaseEnvironment = 'dev' | 'prod'

/** Takes effect at the next start. */
export const setDatabasePreference = (environment: FirebaseEnvironment) =>
  localStorage.setItem(preferenceKey, environment)

export function getDatabasePreference(): FirebaseEnvironment | undefined {
  const preference = localStorage.getItem(preferenceKey)
  return preference === 'dev' || preference === 'prod' ? preference : undefined
}

export const clearDatabasePreference = () => localStorage.removeItem(preferenceKey)

export function getFirebaseEnv(): FirebaseEnvironment {
  if (TEST_RUNNER) {
    logger.info('Detected test runner. Using dev database.')
    return 'dev'
  }
  const env = getDatabasePreference()
  if (env) {
    logger.info('Found a saved database preference. Overriding default.', { env })
    return env
  }
  logger.info('No overrides set. Using production database.')
  return 'prod'
}

export function getFirebaseProjectConfig() {
  const { firebaseProject, firebaseDevProject } = installation().settings
  return getFirebaseEnv() === 'dev' ? firebaseDevProject : firebaseProject
}
