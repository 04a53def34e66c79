/*
 * Supplies the Hebrew wording for sample mail as one constant of type Language, data without any
 * logic.
 */
import type { Language } from './language.ts'

/**
 * quoteLine() in message-body.ts fills {date} and {name} of the quote line by name, and leaves a
 * word in braces that it does not know as it stands. The HTML of letters is written with
 * dir="auto", so a block takes its direction from its first strong letter. Text that begins in
 * Hebrew therefore runs from right to left.
 */
export const hebrew: Language = {
  locale: 'he-IL',
  people: [
    ['נועה ברקאי', 'נועה', 'noa.barkai'],
    ['איתן שקדי', 'איתן', 'eitan.shkedi'],
  ],
  greeting: 'היי {name},',
  closing: 'בברכה,',
  quoteLine: 'בתאריך {date} מאת {name}:',
  replyPrefix: 'השב: ',
  conversations: [
    {
      subject: 'הצעת מחיר {number} לשיפוץ המרפסת',
      text: 'מצורפת ההצעה המעודכנת. הריצוף כלול במחיר, והפרגולה תגיע רק בחודש הבא. זה מתאים לך?',
    },
    {
      subject: 'מצגת ללקוח של {project}',
      text: 'קיצרתי לשמונה שקפים. אפשר לעבור עליהם יחד מחר לפני הצהריים?',
    },
  ],
  replies: ['מעולה, תודה!', 'אין בעיה, אטפל בזה היום.', 'אפשר לדחות ליום שלישי?'],
  newsletters: [
    {
      sender: ['מאפיית הדרור', 'hello@hadror-bakery.example'],
      subject: 'לחם חדש על המדף: שיפון עם אגוזים',
      text: 'נאפה כל בוקר בחמש. ביום שישי מומלץ להזמין מראש.',
    },
  ],
  receipts: [
    {
      sender: ['רכבת החוף', 'tickets@coastrail.example'],
      subject: 'הכרטיס שלך, הזמנה {number}',
      text: 'הכרטיס מצורף להודעה. נסיעה נעימה!',
    },
  ],
  notices: [
    {
      sender: ['ועד הבית', 'vaad@hadekel.example'],
      subject: 'ניקוי חדר המדרגות ביום ראשון',
      text: 'נא לפנות אופניים ועגלות עד השעה שמונה בבוקר.',
    },
  ],
  meetings: [{ subject: 'הזמנה: פגישת {project}', text: 'נעבור על לוח הזמנים.' }],
}
