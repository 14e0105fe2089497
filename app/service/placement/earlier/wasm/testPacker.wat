;; Stands in for the packing module in tests: it hands back what it is given, so that every format can be checked.
;; After a change: wat2wasm testPacker.wat
(module
  (import "host" "floats" (func $floats (param i32 i32) (result i32)))
  (import "host" "bytes" (func $bytes (param i32 i32) (result i32)))
  (import "host" "fail" (func $fail (param i32 i32)))
  (memory (export "memory") 1)

  ;; An answer with two of three parts placed. Its two bytes of sources leave the placement data unaligned.
  (data (i32.const 0)
    "\00\00\00\00" "\02\00" "\03\00" "\00" "\01"
    "\00\00\80\3f" "\00\00\00\40" "\00\00\f0\41" "\00\00\20\42"
    "\02\00\00\00" "\24\00\00\00" "\ff\ff"
    "\00\00\80\40" "\00\00\80\3f" "\02\00\03\00"
    "\01\00\00\00" "\03\00\02\00"
    "\00\00\b0\40" "\00\00\c0\40" "\00\00\e8\40" "\00\00\00\41")
  (data (i32.const 100) "a point is missing")

  (global $free (mut i32) (i32.const 1024))
  (global $configuration (mut i32) (i32.const 0))
  (global $outlines (mut i32) (i32.const 0))
  (global $count (mut i32) (i32.const 0))

  ;; Memory grows each time, as it may.
  (func (export "allocate") (param $size i32) (param $alignment i32) (result i32)
    (local $address i32)
    (drop (memory.grow (i32.const 1)))
    (local.set $address (global.get $free))
    (global.set $free (i32.add (local.get $address) (local.get $size)))
    (local.get $address))

  (func (export "set_bits_u32") (param $source i32) (param $value i32) (param $index i32) (param $bits i32) (result i32)
    (local $mask i32)
    (local.set $mask (i32.shl
      (i32.sub (i32.shl (i32.const 1) (local.get $bits)) (i32.const 1))
      (local.get $index)))
    (i32.or
      (i32.and (local.get $source) (i32.xor (local.get $mask) (i32.const -1)))
      (i32.and (i32.shl (local.get $value) (local.get $index)) (local.get $mask))))

  (func (export "wasm_packer_init") (param $configuration i32) (param $address i32) (param $count i32)
    (global.set $configuration (local.get $configuration))
    (global.set $outlines (local.get $address))
    (global.set $count (local.get $count)))

  ;; The fitness tells what the module was given: here the configuration.
  (func (export "wasm_nest") (result i32)
    (call $answer (f32.convert_i32_u (global.get $configuration))))

  ;; One chunk for each outline; two triangles need none.
  (func (export "wasm_packer_get_pairs") (param $most i32) (result i32)
    (if (result i32) (i32.lt_u (global.get $count) (i32.const 20))
      (then (call $floats (i32.const 0) (i32.const 0)))
      (else (call $floats (global.get $outlines) (global.get $count)))))

  ;; A chunk that begins below zero fails.
  (func (export "calculate_chunk_wasm") (param $address i32) (param $count i32) (result i32)
    (if (f32.lt (f32.load (local.get $address)) (f32.const 0))
      (then (call $fail (i32.const 100) (i32.const 18))))
    (call $floats (local.get $address) (local.get $count)))

  (func (export "wasm_packer_get_placement_data") (param $address i32) (param $count i32) (result i32)
    (call $floats (local.get $address) (local.get $count)))

  ;; Here the fitness is the number of floats.
  (func (export "wasm_packer_get_placement_result") (param $address i32) (param $count i32) (result i32)
    (call $answer (f32.convert_i32_u (local.get $count))))

  (func (export "wasm_packer_stop")
    (global.set $count (i32.const 0)))

  (func $answer (param $fitness f32) (result i32)
    (f32.store (i32.const 0) (local.get $fitness))
    (call $bytes (i32.const 0) (i32.const 72))))
