/*
 * Offers Brazilian Portuguese texts for sample mail in one constant, with no code that runs on
 * them here.
 */
import type { Language } from './language.ts'

/**
 * {month} and {nextMonth} follow "de" and "em", which stay whole before the name of a month, so
 * "em abril" and "em maio" are both right. A preposition that contracts with an article would not
 * fit every value. The workshop uses {nextMonth} because its text still looks for participants, so
 * it has to lie ahead on any day of the year. Names keep their accents, and mailbox names are
 * plain ASCII.
 */
export const portuguese: Language = {
  locale: 'pt-BR',
  people: [
    ['João Guimarães', 'João', 'joao.guimaraes'],
    ['Conceição Valadão', 'Conceição', 'conceicao.valadao'],
  ],
  greeting: 'Oi, {name}!',
  closing: 'Um abraço,',
  quoteLine: 'Em {date}, {name} escreveu:',
  replyPrefix: 'Res: ',
  conversations: [
    {
      subject: 'Revisão do contrato nº {number}',
      text: 'Já corrigi o endereço e a data de início. Falta só a sua assinatura na última página.',
    },
    {
      subject: 'Oficina de pão em {nextMonth}',
      text: 'Temos doze inscrições e lugar para mais três. Você consegue trazer o forno pequeno?',
    },
  ],
  replies: ['Combinado, valeu!', 'Ótimo, pode seguir assim.', 'Não vou conseguir na sexta. Que tal segunda?'],
  newsletters: [
    {
      sender: ['Café da Serra', 'novidades@cafedaserra.example'],
      subject: 'Promoção de {month}: leve três, pague dois',
      text: 'Grãos torrados na véspera e uma edição limitada com notas de laranja.',
    },
  ],
  receipts: [
    {
      sender: ['Correio Rápido', 'rastreio@correiorapido.example'],
      subject: 'Sua encomenda {number} saiu para entrega',
      text: 'O entregador passa hoje até as 18h. Se não houver ninguém, tentamos de novo amanhã.',
    },
  ],
  notices: [
    {
      sender: ['Escola Beija-Flor', 'secretaria@beija-flor.example'],
      subject: 'Não haverá aula na terça-feira',
      text: 'A escola estará fechada para manutenção. As aulas voltam na quarta.',
    },
  ],
  meetings: [
    { subject: 'Convite: alinhamento {project}', text: 'Meia hora, com a câmera ligada se possível.' },
  ],
}
