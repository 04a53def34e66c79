/*
 * Suggests a first to-do for each mailbox that has mail in its inbox.
 */
import { categoryOf } from '../mail/mail-category.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { UserStore } from '../store/user-store.ts'
import { type SuggestedTodo, todoOfMail } from './todo-records.ts'

/** One for the newest message of each inbox. */
export const createFirstTodos = (store: UserStore): readonly SuggestedTodo[] =>
  store.of(mailboxes).all.flatMap(mailbox => {
    const inbox = mailbox.folderId('inbox')
    // `find` takes the first match, which is the newest message only while `messages` runs from
    // new to old.
    const message = mailbox.messages.find(({ folderIds }) => folderIds.includes(inbox))
    return message
      ? [todoOfMail(mailbox, message, { text: `Read “${message.subject}”`, category: categoryOf(message) })]
      : []
  })
