/** The routes of a C# controller, as its attributes declare them. */
import type { Node } from 'web-tree-sitter';

const VERB = /\bHttp(Get|Post|Put|Delete|Patch|Head|Options)\b/;
const TEMPLATE = /\b(?:Route|Http(?:Get|Post|Put|Delete|Patch|Head|Options))\s*\(\s*"([^"]*)"/;

export interface ControllerRoute {
  name: string;
  path: string | null;
}

/** None for a class that is no controller. */
export function findControllerRoutes(declaration: Node): ControllerRoute[] {
  const className = declaration.childForFieldName('name')?.text ?? '';
  const attributes = attributeLists(declaration);
  if (!className.endsWith('Controller') && !attributes.some((list) => /\bApiController\b/.test(list))) return [];

  const baseName = className.replace(/Controller$/, '') || className;
  const members = declaration.childForFieldName('body')?.namedChildren ?? [];
  return members.flatMap((member) => {
    const own = member.type === 'method_declaration' ? attributeLists(member) : [];
    const verb = firstMatch(own, VERB)?.toUpperCase();
    if (!verb) return [];
    const action = member.childForFieldName('name')?.text || 'Action';
    const path = buildRoutePath(firstMatch(attributes, TEMPLATE), firstMatch(own, TEMPLATE), baseName, action);
    return { name: `${verb} /${baseName}/${action}`, path };
  });
}

/** @example buildRoutePath('api/[controller]', '{id}', 'Users', 'Get') // '/api/users/:param' */
export function buildRoutePath(
  classTemplate: string | undefined,
  methodTemplate: string | undefined,
  baseName: string,
  action: string,
): string | null {
  if (classTemplate === undefined && methodTemplate === undefined) return null;
  const standsAlone = methodTemplate !== undefined && /^~?\//.test(methodTemplate);
  const template = standsAlone ? methodTemplate.replace(/^~/, '') : `${classTemplate ?? ''}/${methodTemplate ?? ''}`;
  const names = template
    .replace(/\[controller\]/gi, baseName.toLowerCase())
    .replace(/\[action\]/gi, action.toLowerCase())
    .replace(/\{[^}]+\}/g, ':param')
    .split('/');
  return `/${names.filter(Boolean).join('/')}`;
}

function attributeLists(declaration: Node): string[] {
  return declaration.namedChildren.filter(({ type }) => type === 'attribute_list').map(({ text }) => text);
}

function firstMatch(lists: readonly string[], pattern: RegExp): string | undefined {
  return lists.map((list) => pattern.exec(list)?.[1]).find((match) => match !== undefined);
}
