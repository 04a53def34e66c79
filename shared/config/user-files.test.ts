import { expect, test } from 'vitest'
import { userFileName, userFolderName } from './user-files.ts'

test.each([
  ['4711', '4711', '4711'],
  ['ada.b+x@post.example', 'ada.b+x@post.example', 'ada_b_x_post_example'],
  ['', 'default', 'default'],
  ['..', '__', '__'],
  ['../x', '___x', '___x'],
  ['C:\\x', 'C__x', 'C__x'],
  ['a\0b', 'a_b', 'a_b'],
])('the id %j names the folder %j and the file %j', (userId, folder, file) => {
  expect([userFolderName(userId), userFileName(userId)]).toEqual([folder, file])
})
