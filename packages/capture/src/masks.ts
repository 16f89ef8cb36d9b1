// The four masks that the game lays over its packets with XOR. They are data of the game, and stand nowhere else.
export const MASKS: readonly [bigint, bigint, bigint, bigint] = [
  0x5ee80756_c329810an,
  0x9151aa7f_af594946n,
  0x82833a48_d074f62fn,
  0x2281c854_f5a7dda0n,
];
