// The house behind the stage, out of focus: a dome with its lamps, two balconies at each side, light on the walls.

vec3 lamp(vec2 p, vec2 at, float radius, vec3 color) {
  float far = length(p - at);
  return color * (smoothstep(radius, radius * .78, far) * .55 + .3 * exp(-far * far / (radius * radius * 7.)));
}

vec4 draw(vec2 at) {
  vec2 p = (at - vec2(size.x * .5, 0)) / size.x;
  vec3 color = mix(vec3(.016, .0016, .004), vec3(.0016, .001, .003), smoothstep(.1, 1.1, p.y));
  // The dome: rings that are seen from below.
  vec2 q = (p - vec2(0, -.115)) * vec2(1, 2.5);
  float r = length(q);
  color += vec3(.5, .17, .07) * exp(-r * r * 9.) * .3;
  color += vec3(.34, .13, .045) * .16 * (smoothstep(.016, 0., abs(r - .3)) + smoothstep(.02, 0., abs(r - .52)) + smoothstep(.026, 0., abs(r - .78)));
  for (float i = 0.; i < 26.; i++) {
    float angle = (i + .5) / 26. * PI;
    color += lamp(p, vec2(0, -.115) + vec2(cos(angle), sin(angle) / 2.5) * .52, .011, vec3(1, .56, .24) * .5);
  }
  // Balconies come towards us as they near the edge.
  float side = abs(p.x);
  for (float i = 0.; i < 2.; i++) {
    float top = .44 + .42 * i + (side - .5) * (.5 + .5 * i), d = p.y - top;
    float near = smoothstep(.24, .34, side);
    color = mix(color, vec3(.045, .004, .007) * (1. - d * 7.), near * smoothstep(0., .004, d) * smoothstep(.12, .1, d));
    color += near * vec3(.8, .4, .13) * .34 * (smoothstep(.006, 0., abs(d)) + smoothstep(.006, 0., abs(d - .108)));
    color += near * vec3(.55, .13, .04) * .16 * exp(-max(-d, 0.) * 26.) * step(d, 0.);
    for (float k = 0.; k < 4.; k++) {
      vec2 place = vec2(.3 + .065 * k, 0);
      place.y = .44 + .42 * i + (place.x - .5) * (.5 + .5 * i) + .052;
      color += lamp(vec2(side, p.y), place, .011 + .0016 * k, vec3(1, .58, .26) * .75);
    }
  }
  color += vec3(.42, .05, .03) * exp(-pow((side - .56) * 6., 2.) - pow((p.y - 1.25) * 2.2, 2.)) * .14;
  return vec4(color * (.985 + .03 * hash(at)), 1);
}
