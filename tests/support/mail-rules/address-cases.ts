/*
 * Pairs answers of the rules for e-mail addresses and recipient lists with the answers expected of
 * them. The inputs run from plain addresses to names with quotes, commas, brackets and invisible
 * characters, since a header is free text that its sender controls. Two groups of rules meet here:
 * those that reduce text to a comparable address in lower case, and those that split or format
 * recipients for display and keep the spelling. The same recipient can therefore have different
 * correct answers in different cases.
 */
import {
  addressSet,
  angleAddressesIn,
  bareAddressOf,
  emailDomain,
  isConsumerMsaAddress,
  isFromSelf,
  normalizeOwnAddress,
  sameEmail,
} from '#shared/mail/addresses.ts'
import { imapAwarenessProfileOf } from '#shared/mail/imap-awareness.ts'
import {
  displayNameOf,
  formatRecipient,
  parseContact,
  quoteDisplayName,
  splitAddressList,
  stripDisplayQuotes,
} from '#shared/mail/recipients.ts'
import type { Cases } from './cases.ts'

/**
 * The quoted name contains a complete address in brackets, but the mail belongs to the address
 * after the quotes. A search for the first bracket would take the sender for Ann.
 */
const passingForAnn = '"Ann <ann@example.org>" <mallory@evil.example>'

export const addressCases: Cases = {
  'a bare address': [bareAddressOf(' Ann@Example.ORG '), 'ann@example.org'],
  'the address behind a name': [bareAddressOf('"Lee, Ann" < Ann@Example.org >'), 'ann@example.org'],
  'no address': [
    ['Ann', 'undisclosed recipients:;', '@', 'a@', 'ann @ work', 'a@b<c'].map(bareAddressOf).join(''),
    '',
  ],
  'an address inside a quoted name is nobody': [
    [bareAddressOf(passingForAnn), ...addressSet([passingForAnn])],
    ['mallory@evil.example', 'mallory@evil.example'],
  ],
  'a quote that never closes hides no address': [bareAddressOf('27" Ann <ann@x.example>'), 'ann@x.example'],
  'where an address stands': [angleAddressesIn('A <b@x> C'), [{ start: 2, end: 7, address: 'b@x' }]],
  'one mailbox in two spellings': [sameEmail('Ann <ann@x.example>', 'ANN@x.example'), true],
  'nobody is nobody else': [sameEmail('', ''), false],
  'the domain of an address': [emailDomain('Ann <ann@Mail.Example>'), 'mail.example'],
  'mailboxes that Microsoft gives to private people': [
    [
      'a@outlook.com',
      'a@HOTMAIL.co.uk',
      'a@live.fr',
      'a@msn.com.br',
      'a@windowslive.com',
      'a@outlook.example',
      'a@my-live.com',
    ].map(email => isConsumerMsaAddress({ email })),
    [true, true, true, true, true, false, false],
  ],
  'the shown address decides what kind of mailbox it is': [
    isConsumerMsaAddress({ email: 'a@outlook.com', displayEmail: 'ann@firm.example' }),
    false,
  ],
  'one Gmail mailbox has many spellings, any other has one': [
    ['Ann <A.Lee+shop@GoogleMail.com>', '+all@gmail.com', 'a.lee+shop@x.example', 'nobody'].map(
      normalizeOwnAddress,
    ),
    ['alee@gmail.com', '+all@gmail.com', 'a.lee+shop@x.example', ''],
  ],
  'who a contact is': [
    [
      '"Lee, Ann" <Ann@X.example>',
      ' Bo@x.example ',
      'CY@x.example <cy@X.example>',
      '"The \\"team\\""',
      '',
      'ann\u202e@x.example',
    ].map(recipient => {
      const { address, name, hasDistinctName } = parseContact(recipient)
      return [name, address, hasDistinctName]
    }),
    [
      ['Lee, Ann', 'Ann@X.example', true],
      ['Bo@x.example', 'Bo@x.example', false],
      ['CY@x.example', 'cy@X.example', false],
      ['The "team"', '', true],
      ['', '', false],
      ['ann@x.example', 'ann\u202e@x.example', false],
    ],
  ],
  'the letter of a contact is whole': [
    ['(élodie)', 'e\u0301lodie', '👩‍💻 7 studios', '👩‍💻', 'ليلى', '<ann@x.example>', '  '].map(
      recipient => parseContact(recipient).initial,
    ),
    ['É', 'E\u0301', '7', '👩‍💻', 'ل', 'A', ''],
  ],
  'a contact keeps its colour whatever it is called': [
    new Set(
      ['Ann <ann@x.example>', 'ANN@x.example', '"Lee" <Ann@x.example>'].map(raw => parseContact(raw).color),
    ).size,
    1,
  ],
  'mail from the user': [
    [
      isFromSelf('Ann <ANN@x.example>', new Set(['ann@x.example'])),
      isFromSelf('Ann <ann@x.example>', new Set()),
      isFromSelf('"ann@x.example" <bo@x.example>', new Set(['ann@x.example'])),
    ],
    [true, false, false],
  ],
  'the mailbox behind a sign-in address': [
    ['ann@ICLOUD.com', 'ann@yahoo.co.jp', 'ann@gmail.com', null].map(imapAwarenessProfileOf),
    ['icloud', 'yahoo_jp', null, null],
  ],
  'brackets win within a header': [
    [
      ...addressSet([
        'Ann <Ann@x.example>, bo@x.example',
        'Cy@x.example;dee@x.example cy@x.example',
        '',
        null,
      ]),
    ],
    ['ann@x.example', 'cy@x.example', 'dee@x.example'],
  ],

  'recipients part at commas and semicolons': [
    splitAddressList('a@x.example, "Bo; Co" <b@x.example>;; Dee <d@x.example>,'),
    ['a@x.example', '"Bo; Co" <b@x.example>', 'Dee <d@x.example>'],
  ],
  'a comma in a name that nobody quoted': [
    splitAddressList('Lovelace, Ada <ada@x.example>, Nobody, "O\\"Hara, Bo" <bo@x.example>, Nobody'),
    ['"Lovelace, Ada" <ada@x.example>', '"Nobody, \\"O\\\\\\"Hara, Bo\\"" <bo@x.example>'],
  ],
  'a name that needs quotes gets them': [
    splitAddressList('Ann (Sales) <ann@x.example>, Dr. Bo < bo@x.example >'),
    ['"Ann (Sales)" <ann@x.example>', '"Dr. Bo" <bo@x.example>'],
  ],
  'names without an address are dropped': [splitAddressList('Ann, Bo; Cy'), []],
  'a quote that never closes loses nobody': [
    splitAddressList('27" Ann <ann@x.example>, bo@x.example'),
    ['"27\\" Ann" <ann@x.example>', 'bo@x.example'],
  ],
  'a name that is the address': [
    ['ANN@x.example', '"ann@x.example"', "'ann@x.example'"].map(name =>
      formatRecipient(name, 'ann@x.example'),
    ),
    ['ann@x.example', 'ann@x.example', 'ann@x.example'],
  ],
  'half a recipient': [
    [formatRecipient('Ann', ''), formatRecipient(null, 'a@x.example')],
    ['Ann', 'a@x.example'],
  ],
  'a quoted name is not quoted twice': [
    formatRecipient('"Lee, Ann"', 'a@x.example'),
    '"Lee, Ann" <a@x.example>',
  ],
  'two quoted words are no quoted name': [
    formatRecipient('"Ann" "Lee"', 'a@x.example'),
    '"\\"Ann\\" \\"Lee\\"" <a@x.example>',
  ],
  'a name survives its quotes': [
    [stripDisplayQuotes(quoteDisplayName('Ann "A\\B" Lee')), displayNameOf('"Lee, \\"Ann\\"" <a@x.example>')],
    ['Ann "A\\B" Lee', 'Lee, "Ann"'],
  ],
  'a bare address has no display name': [displayNameOf('ann@x.example'), ''],
}
