/** Whose work the cards show, and the moment and the zone that their words go by. */
export interface WorkView {
  readonly agentId: string;
  readonly agentName: string;
  readonly now: number;
  readonly timeZone: string;
}
