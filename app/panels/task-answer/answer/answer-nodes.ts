/** A parsed answer. It can name only these elements and attributes, so nothing in it can run, load or lead anywhere. */
export type AnswerNode = string | AnswerElement;

export interface AnswerElement {
  tag: Inline | Block | 'table' | 'thead' | 'tbody' | 'tr' | 'th' | 'td';
  class?: 'native-code-block' | 'native-answer-link' | 'native-answer-table' | 'native-answer-task';
  /** The first number of an ordered list. */
  start?: number;
  children: AnswerNode[];
}

type Inline = 'strong' | 'em' | 'del' | 'code' | 'br' | 'span';
type Block = 'p' | 'h3' | 'h4' | 'h5' | 'h6' | 'pre' | 'hr' | 'blockquote' | 'ol' | 'ul' | 'li' | 'div';
