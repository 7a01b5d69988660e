import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { makeFolder } from '../testing/test-cloud.ts'
import { openDatabase } from './open-database.ts'

test('an attempt to open a file that another process uses leaves no lock on it', () => {
  const file = join(makeFolder(), 'cloud.sqlite')
  openDatabase(file).close()
  const other = new DatabaseSync(file)
  other.exec('BEGIN')
  other.prepare('SELECT * FROM entries').all()
  expect(() => openDatabase(file)).toThrow('database is locked')
  other.close()
  openDatabase(file).close()
})
