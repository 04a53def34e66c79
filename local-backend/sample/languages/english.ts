/*
 * Provides the English sample mail, the largest share: LANGUAGES lists it ten times among 24
 * entries, which is why it has many more conversations and replies than the shorter lists of
 * Arabic or French. People write the conversations and replies, while newsletters, receipts and
 * notices name a sender with a complete address. Replies are one list apart from the
 * conversations, so nothing ties a reply to a subject and its wording has to suit any of them. The
 * texts are templates, and words in braces such as {project} or {weekday} mark what varies from
 * message to message.
 */
import type { Language } from './language.ts'

/**
 * A value for a brace has to read well in very different sentences. {project} is a client who asks
 * for references, the destination of a train and the occasion of a speech; {number} counts
 * invoices, issues, prototypes and garden plots. Several texts mention people from the list by
 * first name, so renaming a person means changing those texts too. Some details exercise mail
 * code: a display name with a comma and a full stop, another with an apostrophe, an emoji in a
 * subject, and one sender name that has different addresses for its newsletter and its receipts.
 * Braces also occur in bodies and replies, not only in subjects.
 */
export const english: Language = {
  locale: 'en-GB',
  people: [
    ['Priya Raman', 'Priya', 'priya.raman'],
    ['Owen Hartley', 'Owen', 'owen.hartley'],
    ['Grace Adeyemi', 'Grace', 'grace.adeyemi'],
    ['Tom Whitcombe', 'Tom', 'tom.whitcombe'],
    ["Niamh O'Sullivan", 'Niamh', 'niamh.osullivan'],
    ['Dr. Samuel Okafor, PhD', 'Samuel', 's.okafor'],
    ['Lucy Penrose', 'Lucy', 'lucy.penrose'],
    ['Ben Castellan', 'Ben', 'ben'],
  ],
  greeting: 'Hi {name},',
  closing: 'Best,',
  quoteLine: 'On {date}, {name} wrote:',
  replyPrefix: 'Re: ',
  conversations: [
    {
      subject: 'Budget for {project}, second draft',
      text: 'I moved the travel costs into their own line and took the printing out. Could you check the totals before I send it round?',
    },
    {
      subject: 'Notes from {month}',
      text: 'Attached are the notes from our last two sessions. The open points are marked at the end; two of them are yours.',
    },
    {
      subject: 'Can we move {weekday}?',
      text: 'The client asked for the afternoon instead. Half past three would work for everyone here. Does it for you?',
    },
    {
      subject: '{project}: photos for the brochure',
      text: 'The photographer sent 40 pictures. I like the one with the staircase best, but the light in number 12 is lovely too.',
    },
    {
      subject: 'Keys for the holiday cottage',
      text: 'The neighbour has them until Saturday evening. Turn left after the bridge, the green door is hers.',
    },
    {
      subject: 'Contract no. {number}: two small changes',
      text: 'Our lawyers would like a longer notice period in section 4 and the new address on page one. Everything else can stay as it is.',
    },
    {
      subject: 'Release checklist for {project}',
      text: 'Three boxes are still open: the release notes, the translated screenshots and the backup test. I can take the backup test today.',
    },
    {
      subject: 'Dinner on {weekday}',
      text: 'We are eight now. Could you bring the big salad bowl? Lucy makes the dessert, and the little ones get pancakes.',
    },
    {
      subject: 'Question about invoice {number}',
      text: 'The amount is right, but the purchase order on it is last year’s. Could you send a corrected copy?',
    },
    {
      subject: 'Draft of the speech for {project}',
      text: 'Four minutes, not five. The story about the ferry has to stay. What do you think about the ending?',
    },
    {
      subject: 'Your talk in {nextMonth}',
      text: 'The organisers would like a title and three sentences by next week. The slides can follow later, and they pay the train.',
    },
    {
      subject: 'Leak in the studio, ticket {number}',
      text: 'The plumber found it behind the sink. Until {weekday} please use the kitchen upstairs.',
    },
    {
      subject: '{project} asks for references',
      text: 'They would like to talk to two of our clients. Shall we name the museum and the bakery?',
    },
    {
      subject: 'Swap shifts on {weekday}?',
      text: 'My sister is in town that day. I could take your early shift the week after.',
    },
    {
      subject: 'Feedback on prototype {number}',
      text: 'The handle sits much better now. Two testers still looked for the switch on the wrong side.',
    },
    {
      subject: 'Who has the projector?',
      text: 'It was in the cupboard until {weekday}. We need it for the evening with the neighbours.',
    },
    {
      subject: '{project}: numbers for {month}',
      text: 'Visits are up by a tenth, orders stayed where they were. The table shows which pages people leave.',
    },
    {
      subject: 'Reading group: next book',
      text: 'Five votes for the island novel, three for the letters. We meet at my place, bring a cushion.',
    },
    {
      subject: 'Offer {number}: printing 500 copies',
      text: 'Recycled paper costs 40 more and looks warmer. They need the files ten days before.',
    },
    {
      subject: 'Train to {project}, {weekday} morning',
      text: 'There is one at 7:12 with a change and one at 8:05 without. I would sleep longer.',
    },
    {
      subject: 'Garden plot no. {number}',
      text: 'The committee says yes! The fence is ours to paint, the compost we share with the Hartleys.',
    },
    {
      subject: 'Text for the {nextMonth} exhibition',
      text: 'Could you cut it to 120 words? The wall is narrower than we thought.',
    },
  ],
  replies: [
    'Works for me, thanks!',
    'Good point. I changed it and uploaded the new version.',
    'Sorry for the late answer. Yes to both questions.',
    'Let me ask Grace first, I will get back to you tomorrow.',
    'Could we talk about it on the phone? Ten minutes should do.',
    'Perfect. I will take care of the rest.',
    'Thank you! That is exactly what was missing.',
    'Not this week, I am afraid. Is {weekday} too late?',
    'I asked around: nobody minds.',
    'Yes. And could you copy Tom next time? He keeps the list.',
    'I am not sure about the second paragraph. Otherwise fine.',
  ],
  newsletters: [
    {
      sender: ['The Slow Kitchen', 'letters@slowkitchen.example'],
      subject: 'Five soups for {month}',
      text: 'One for each working day, hot or cold. Among them: a soup that needs no stock, and one that is better on the second day.',
    },
    {
      sender: ['Harbour Books', 'news@harbourbooks.example'],
      subject: '📚 New on our shelves: 20% off until Sunday',
      text: 'Our booksellers picked twelve novels that they could not put down. Show this mail at the till or use the code HARBOUR20.',
    },
    {
      sender: ['Paper & Type Weekly', 'weekly@paperandtype.example'],
      subject: 'Issue {number}: why margins matter',
      text: 'A look at three printers who still set by hand, an interview about ink, and the usual bag of links.',
    },
    {
      sender: ['Northline Outdoor', 'hello@northline.example'],
      subject: 'Last chance: rain jackets at half price',
      text: 'The warehouse needs room for the tents. Everything with a hood is half price while stocks last.',
    },
  ],
  receipts: [
    {
      sender: ['Northline Outdoor', 'orders@northline.example'],
      subject: 'Your order {number} is on its way',
      text: 'We packed your order this morning. The parcel should reach you within two working days.',
    },
    {
      sender: ['Tidewater Ferries', 'booking@tidewater.example'],
      subject: 'Booking confirmation {number}',
      text: 'Thank you for booking with us. Please be at the pier 30 minutes before departure and keep this mail at hand.',
    },
    {
      sender: ['Brightwell Energy', 'billing@brightwell.example'],
      subject: 'Your bill for {month} is ready',
      text: 'Your new bill is attached. The amount will be collected by direct debit in ten days.',
    },
  ],
  notices: [
    {
      sender: ['Parkrow Library', 'no-reply@parkrow-library.example'],
      subject: 'Two books are due on Friday',
      text: 'You can extend the loan once online. After that we charge a small fee for each day.',
    },
    {
      sender: ['Climbing Club', 'notify@climbingclub.example'],
      subject: 'Owen mentioned you in “Weather for the weekend”',
      text: 'Owen Hartley wrote: “Mara has the long rope, so we are fine either way.”',
    },
    {
      sender: ['Stackyard', 'builds@stackyard.example'],
      subject: '[{project}] Build {number} failed: 3 tests',
      text: 'The nightly build stopped after 14 minutes. First failure: exports a calendar with two time zones.',
    },
  ],
  meetings: [
    {
      subject: 'Invitation: {project} weekly',
      text: 'A short round: what is done, what is next, what is in the way.',
    },
    {
      subject: 'Invitation: coffee with the new colleagues',
      text: 'Kitchen on the second floor. There will be cake.',
    },
  ],
}
