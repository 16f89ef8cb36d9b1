// Sends what a fight's step tells: the command that led to it and the actions it brought.
import type { FightStep } from './fight.ts';
import type { Stage } from './stage.ts';
import type { TeamName } from './types.ts';

/** Own commands are asked for and answered; those of the other side are only told, when `told` names a packet for it. */
export function sendStep(
  stage: Stage,
  connection: number,
  step: FightStep,
  selfTeam: TeamName,
  told: number | null,
): void {
  if (step.nova !== null) {
    stage.send(connection, 'server', 630, step.nova);
    return;
  }
  const own = step.team === selfTeam;
  if (step.command !== null) {
    const { target, slot } = step.command;
    if (own) stage.ask(connection, 609, [target, slot], 610, ['NEC_OK', target, slot]);
    else if (told !== null) stage.send(connection, 'server', told, [target, slot]);
  }
  if (own) stage.send(connection, 'server', 607, ['NEC_OK', step.turn, step.actions]);
  else stage.send(connection, 'server', 608, [step.actions]);
}
