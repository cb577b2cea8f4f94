/** Whose work the cards show, and the moment and the zone that their words go by. */
export interface WorkView {
  readonly agentId: string;
  readonly agentName: string;
  /** The HQ begins no routine or wake-up of an agent that is off. */
  readonly isOn: boolean;
  readonly now: number;
  readonly timeZone: string;
}
