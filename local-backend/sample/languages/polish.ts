/*
 * Contains the Polish people, phrases and messages for sample mail, as one constant of type
 * Language.
 */
import type { Language } from './language.ts'

/**
 * Polish nouns change their ending within a sentence, but a placeholder is filled with one fixed
 * form. That is why {month} and {project} stand after a colon, where the basic form is correct.
 * "napisał(a)" covers both genders, as the quote line is given only a date and a name. The short
 * name is stored separately because it can be a familiar form, such as Wojtek for Wojciech.
 */
export const polish: Language = {
  locale: 'pl-PL',
  people: [
    ['Żaneta Łęcka', 'Żaneta', 'zaneta.lecka'],
    ['Wojciech Źrebiec', 'Wojtek', 'w.zrebiec'],
  ],
  greeting: 'Cześć, {name}!',
  closing: 'Pozdrawiam',
  quoteLine: '{date} {name} napisał(a):',
  replyPrefix: 'Odp: ',
  conversations: [
    {
      subject: 'Zamówienie nr {number}: brakuje dwóch krzeseł',
      text: 'Paczka dotarła, ale w środku są tylko cztery krzesła. Czy możesz zadzwonić do magazynu?',
    },
    {
      subject: 'Zdjęcia z gór',
      text: 'Wszystko jest już we wspólnym folderze. Najładniejsze jest to z mgłą nad jeziorem.',
    },
  ],
  replies: ['Świetnie, dzięki!', 'Zajmę się tym jutro rano.', 'Może być, ale dopiero po piętnastej.'],
  newsletters: [
    {
      sender: ['Księgarnia Pod Żurawiem', 'nowosci@podzurawiem.example'],
      subject: 'Nowości, które pokochasz: {month}',
      text: 'Trzy kryminały, dwa reportaże i książka kucharska dla niecierpliwych.',
    },
  ],
  receipts: [
    {
      sender: ['Kolej Nadbrzeżna', 'bilety@kolejnadbrzezna.example'],
      subject: 'Twój bilet {number}',
      text: 'Bilet znajdziesz w załączniku. Życzymy miłej podróży!',
    },
  ],
  notices: [
    {
      sender: ['Przychodnia Zdrowie', 'rejestracja@przychodnia-zdrowie.example'],
      subject: 'Przypomnienie o wizycie',
      text: 'Prosimy przyjść dziesięć minut wcześniej i zabrać dokument tożsamości.',
    },
  ],
  meetings: [{ subject: 'Zaproszenie: {project}, ustalenia', text: 'Omówimy plan na najbliższe tygodnie.' }],
}
