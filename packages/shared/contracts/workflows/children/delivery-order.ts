/** The order in which the children of one grant deliver: design, then engineering, then QA. */

export const deliveryStageOrder = ['design', 'engineering', 'qa'] as const;
export type DeliveryStage = (typeof deliveryStageOrder)[number];

/** The most children that an ordered delivery counts. */
export const orderedDeliveryChildCap = 5;

const PERSONAS_OF_STAGE: Record<DeliveryStage, string[]> = {
  design: [
    'ux-designer',
    'designer',
    'design-web',
    'design-mobile-web',
    'design-ios-iphone',
    'design-ios-ipad',
    'design-android',
  ],
  engineering: ['frontend-engineer', 'coding-engineer', 'backend-data-engineer', 'developer'],
  qa: ['qa-reviewer', 'qa-test-engineer'],
};

export function deliveryStage(personaId?: string | null): DeliveryStage | null {
  const id = personaId?.trim().toLowerCase() ?? '';
  return deliveryStageOrder.find((stage) => PERSONAS_OF_STAGE[stage].includes(id)) ?? null;
}

/** Oldest first. Two requests that are not both dated keep their order, as those of a grant, which carry no time, do. */
export function orderByCreation<Request extends object>(requests: readonly Request[]): Request[] {
  return requests
    .map((request, position) => ({ request, position, time: creationTime(request) }))
    .sort((a, b) => a.time - b.time || a.position - b.position)
    .map(({ request }) => request);
}

/** The policy that a grant's target or a child's request stands under. */
export function requestPolicyId(item: { policy?: { id: string }; policy_id?: string }): string {
  return item.policy?.id ?? item.policy_id ?? '';
}

function creationTime(request: object): number {
  return 'created_at' in request && typeof request.created_at === 'string'
    ? Date.parse(request.created_at)
    : Number.NaN;
}
