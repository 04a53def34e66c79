// The built-in rules of the review before a send, worded as questions to a model. Some can also be checked by
// plain words and counts, and only these ever find something here.

import type { SendCheckCategory } from '#shared/send-check/constants.ts'
import type { SendCheckDraft } from '#shared/send-check/draft.ts'
import type { SendCheckRuleQuestion } from '#shared/send-check/fields.ts'

/**
 * The check of a rule by plain words and counts. An empty text from `find` is still a hit, so a
 * caller must compare the result with undefined and not test whether it is truthy.
 */
export type WordRule = Readonly<{
  /**
   * Returns the passage that breaks the rule, or an empty text when there is none to show. Undefined when the
   * message passes.
   */
  find: (draft: SendCheckDraft) => string | undefined
  /**
   * Becomes the detail of a finding. The review reads it before it knows whether the rule matches,
   * so it must make sense without the passage found.
   */
  says: string
}>

/**
 * A rule without `words` cannot be checked here. The review then reports it as not matched and
 * leaves it out of `structuralRules`.
 */
type BuiltInRule = Readonly<{ question: SendCheckRuleQuestion; words?: WordRule }>

/** Finds the first line of the message that matches the pattern. */
export const findLine = ({ subject, body }: SendCheckDraft, pattern: RegExp): string | undefined =>
  [...body.split('\n'), subject].find(line => pattern.test(line))?.trim()

/**
 * Turns a yes or no into what `find` returns: an empty text for a hit that has no passage to show,
 * and undefined for a pass. An undefined condition, as when `bodyFacts` is missing, is a pass too.
 */
const when = (isSo: boolean | undefined): string | undefined => (isSo ? '' : undefined)

/**
 * The order of the last two arguments matters. The first describes a message that breaks the rule,
 * the second one that passes, so an answer of yes means a finding.
 */
const ask = (instructions: string, yes: string, no: string): SendCheckRuleQuestion => ({
  instructions,
  criteria: { true: yes, false: no },
})

/**
 * The record type demands an entry for each category. The review recognises a built-in rule by the
 * exact text of its `instructions`, so these texts must differ from each other. After a rewording,
 * a stored override that still holds the old text is checked as if the user had written it.
 */
export const BUILT_IN_RULES: Readonly<Record<SendCheckCategory, BuiltInRule>> = {
  attachment: {
    question: ask(
      'Does the message announce a file that is not attached?',
      'It speaks of an attached file, and no file is attached.',
      'Nothing is announced, or a file is attached.',
    ),
    words: {
      // Pictures inside the text do not count as attached files, so a message with nothing but an
      // inline logo is still searched. "The plan is attached." is returned as the passage, while
      // "unattached" does not match because of the word boundary. Quoted mail is not searched,
      // since `findLine` reads the body and the subject alone.
      find: draft =>
        draft.attachments.some(({ inline }) => !inline)
          ? undefined
          : findLine(draft, /\b(attached|attachments?|enclosed)\b/i),
      says: 'The message speaks of an attachment, and no file is attached.',
    },
  },
  document_mismatch: {
    question: ask(
      'Is a file attached that does not fit what the message says about it?',
      'The name of a file contradicts the message.',
      'Every file fits, or the message says nothing about them.',
    ),
  },
  missing_inline_image: {
    question: ask(
      'Does the text hold a picture that will not arrive?',
      'At least one picture has lost its file.',
      'Every picture has its file.',
    ),
    words: {
      // Without `bodyFacts` nothing is known about the pictures, and the rule passes.
      find: ({ bodyFacts }) => when(bodyFacts && bodyFacts.missingInlineImageCount > 0),
      says: 'A picture in the text has lost its file.',
    },
  },
  sender: {
    question: ask(
      'Does the message leave from the wrong address of the sender?',
      'Text or recipients fit another address of the sender.',
      'The address fits, or nothing speaks against it.',
    ),
  },
  recipient: {
    question: ask(
      'Does the message go to somebody it is not meant for?',
      'A recipient fits neither the greeting nor the subject of the conversation.',
      'Every recipient fits.',
    ),
  },
  missing_recipient: {
    question: ask(
      'Is somebody missing whom the message speaks to or copies in?',
      'The text addresses a person who is no recipient.',
      'Everybody whom the text addresses gets it.',
    ),
  },
  reply_all: {
    question: ask(
      'Does an answer leave out people who need it, or reach people who do not?',
      'The text is meant for a larger or a smaller circle than the recipients.',
      'The circle fits the text.',
    ),
  },
  subject_missing: {
    question: ask('Is the subject empty?', 'There is no subject.', 'There is a subject.'),
    words: { find: ({ subject }) => when(subject.trim() === ''), says: 'The message has no subject.' },
  },
  subject_mismatch: {
    question: ask(
      'Is the subject about something else than the message?',
      'The subject names another matter than the text.',
      'The subject fits the text.',
    ),
  },
  empty_body: {
    question: ask(
      'Is the message empty?',
      'There is neither text nor picture.',
      'There is a text or a picture.',
    ),
    words: {
      // A forward needs no text of its own. In a reopened draft the answers may stand between the quoted
      // lines.
      find: ({ mode, body, quotedBody, bodyFacts }) =>
        when(
          mode !== 'forward' &&
            !(mode === 'draft' && quotedBody.trim()) &&
            body.trim() === '' &&
            !bodyFacts?.inlineImageCount,
        ),
      says: 'The message has no text.',
    },
  },
  invalid_link: {
    question: ask(
      'Does the message hold a link that cannot work?',
      'At least one link leads nowhere.',
      'Every link can work.',
    ),
    words: {
      // There is a count but no link to show, so a hit returns an empty text. The review therefore
      // puts this finding in a group of its own.
      find: ({ bodyFacts }) => when(bodyFacts && bodyFacts.invalidLinkCount > 0),
      says: 'A link in the message leads nowhere.',
    },
  },
  internal_link: {
    question: ask(
      'Does the message hold a link that only works in the network of the sender?',
      'At least one link leads into a private network.',
      'Every link works for everybody.',
    ),
    words: {
      // Shows the first host as the passage: with the hosts "intranet" and "nas" it returns
      // "intranet". An empty list gives undefined, and so does a missing `bodyFacts`, which both
      // pass.
      find: ({ bodyFacts }) => bodyFacts?.internalLinkHosts[0],
      says: 'A link in the message only works in a private network.',
    },
  },
  thread_update: {
    question: ask(
      'Has a newer message of the conversation made this one out of date?',
      'A newer message answers or changes what this one says.',
      'There is no newer message, or it changes nothing.',
    ),
  },
  date_mismatch: {
    question: ask(
      'Do a weekday and a date in the message contradict each other?',
      'A named weekday is not that of the date beside it.',
      'Days and dates fit.',
    ),
  },
  name_mismatch: {
    question: ask(
      'Is somebody greeted by a wrong name?',
      'The name in the greeting is not that of the recipient.',
      'The greeting fits, or names nobody.',
    ),
  },
  placeholder: {
    question: ask(
      'Has a placeholder been left in the message?',
      'Something like "[name]" still waits to be filled in.',
      'Nothing waits to be filled in.',
    ),
    words: {
      // The character after the opening bracket may be neither a digit nor a closing bracket.
      // "Dear [name]," is therefore found, while a footnote such as "[1]" and an empty "[]" are
      // not.
      find: draft => findLine(draft, /\[[^\]\d][^\]]*\]/),
      says: 'A placeholder in brackets has not been filled in.',
    },
  },
}
